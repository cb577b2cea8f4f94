import type { Reader } from "../../../shared/reader.ts";
import {
  type AssertHqThere,
  acceptUnread,
  askHq,
  type HqRequest,
  hqJson,
  type ManagementAccess,
} from "./hq-fetch.ts";
import { gatewayHttpError } from "./management-errors.ts";

interface RequestOptions extends Pick<HqRequest, "body" | "headers" | "once"> {
  /** Parts of the body that must not stand in a failure's text. */
  readonly secrets?: readonly string[];
  readonly timeoutMs?: number;
}

type Method = HqRequest["method"];

/** How one HQ is asked, and what becomes of its answer. `label` names the request in the log. */
export class HqRequests {
  readonly baseUrl: string;
  protected readonly access: ManagementAccess;
  protected readonly leastPatienceMs: number;

  /** `leastPatienceMs` is for a slow way to the HQ: no time limit is shorter. */
  constructor(
    baseUrl: string,
    token: string,
    headers: ManagementAccess["headers"] = {},
    assertHqThere?: AssertHqThere,
    leastPatienceMs = 0,
  ) {
    this.baseUrl = baseUrl;
    this.access = { managementBaseUrl: baseUrl, managementToken: token, headers, assertHqThere };
    this.leastPatienceMs = leastPatienceMs;
  }

  /** For who makes something of a refusal too. */
  send(method: Method, path: string, options: RequestOptions = {}): Promise<Response> {
    const { body, headers, once, timeoutMs } = options;
    return askHq(this.access, path, {
      method,
      body,
      once,
      headers: { "Content-Type": "application/json", ...headers },
      signal: timeoutMs === undefined ? undefined : this.limit(timeoutMs),
    });
  }

  protected limit(timeoutMs: number): AbortSignal {
    return AbortSignal.timeout(Math.max(timeoutMs, this.leastPatienceMs));
  }

  protected async json<T>(
    label: string,
    method: Method,
    path: string,
    reader: Reader<T>,
    options?: RequestOptions,
  ): Promise<T> {
    return decoded(await this.send(method, path, options), label, reader);
  }

  protected async jsonOrNull<T>(
    label: string,
    path: string,
    reader: Reader<T>,
    absent = [404],
    { method = "GET", ...options }: RequestOptions & { readonly method?: Method } = {},
  ): Promise<T | null> {
    const answer = await this.send(method, path, options);
    if (!absent.includes(answer.status)) return decoded(answer, label, reader);
    await acceptUnread(answer);
    return null;
  }

  protected async done(
    label: string,
    method: Method,
    path: string,
    options?: RequestOptions,
  ): Promise<void> {
    const answer = await this.send(method, path, options);
    if (!answer.ok) throw await gatewayHttpError(answer, label, options?.secrets);
    await acceptUnread(answer);
  }
}

export async function decoded<T>(answer: Response, label: string, reader: Reader<T>): Promise<T> {
  if (!answer.ok) throw await gatewayHttpError(answer, label);
  return hqJson(answer, label, reader);
}
