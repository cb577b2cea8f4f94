import type { Reader } from "../../../shared/reader.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import { acceptUnread, askHq, type HqRequest, hqJson, type ManagementAccess } from "./hq-fetch.ts";
import { gatewayHttpError } from "./management-errors.ts";

export interface Route {
  readonly method: HqRequest["method"];
  readonly path: string;
  /** For the log, without the names of the user's things. */
  readonly name: string;
}

const route =
  (method: Route["method"]) =>
  (texts: TemplateStringsArray, ...names: string[]): Route => ({
    method,
    path: String.raw({ raw: texts }, ...names.map(pathSegment)),
    name: `${method} ${texts.join("…")}`,
  });

export const GET = route("GET");
export const POST = route("POST");
export const PUT = route("PUT");
export const PATCH = route("PATCH");
export const DELETE = route("DELETE");

interface RequestOptions extends Pick<HqRequest, "body" | "headers" | "once"> {
  /** What is undefined or empty is left out. */
  readonly query?: Readonly<Record<string, string | number | undefined>>;
  /** Parts of the body that must not stand in a failure's text. */
  readonly secrets?: readonly string[];
  readonly timeoutMs?: number;
}

/** How one HQ is asked, and what becomes of its answer. */
export class HqRequests {
  readonly access: ManagementAccess;

  constructor(
    managementBaseUrl: string,
    managementToken: string,
    more: Partial<ManagementAccess> = {},
  ) {
    this.access = { headers: {}, ...more, managementBaseUrl, managementToken };
  }

  /** For who makes something of a refusal too. */
  send({ method, path }: Route, options: RequestOptions = {}): Promise<Response> {
    const { body, headers, once, query = {}, timeoutMs } = options;
    const given = new URLSearchParams();
    for (const [key, value = ""] of Object.entries(query)) {
      if (value !== "") given.append(key, `${value}`);
    }
    return askHq(this.access, given.size > 0 ? `${path}?${given}` : path, {
      method,
      body,
      once,
      headers: { "Content-Type": "application/json", ...headers },
      signal: timeoutMs === undefined ? undefined : this.limit(timeoutMs),
    });
  }

  protected limit(timeoutMs: number): AbortSignal {
    return AbortSignal.timeout(Math.max(timeoutMs, this.access.leastPatienceMs ?? 0));
  }

  protected async json<T>(route: Route, reader: Reader<T>, options?: RequestOptions): Promise<T> {
    return decoded(await this.send(route, options), route.name, reader);
  }

  /** Null where the HQ answers that it doesn't have it. */
  protected async jsonOrNull<T>(
    route: Route,
    reader: Reader<T>,
    { absent = [404], ...options }: RequestOptions & { readonly absent?: number[] } = {},
  ): Promise<T | null> {
    const answer = await this.send(route, options);
    if (!absent.includes(answer.status)) return decoded(answer, route.name, reader);
    await acceptUnread(answer);
    return null;
  }

  /** Only the status counts, as where the HQ has nothing to say. */
  protected async done(route: Route, options?: RequestOptions): Promise<void> {
    const answer = await this.send(route, options);
    if (!answer.ok) throw await gatewayHttpError(answer, route.name, options?.secrets);
    await acceptUnread(answer);
  }
}

export async function decoded<T>(answer: Response, label: string, reader: Reader<T>): Promise<T> {
  if (!answer.ok) throw await gatewayHttpError(answer, label);
  return hqJson(answer, label, reader);
}
