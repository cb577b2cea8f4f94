import type { IncomingHttpHeaders } from "node:http";
import { invalid } from "../failure.ts";

type Params = readonly [string, string, string];

export interface Call {
  /** The decoded variable parts of the path, in order. No route has more. */
  readonly params: Params;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Readonly<Record<string, unknown>>;
  /** The body, where it is a list. */
  readonly list: readonly unknown[] | null;
}

/**
 * "GET /agents/:id" and what it answers. A 2xx always has a JSON body; a function takes over the
 * response instead.
 */
export type Routes = Readonly<Record<string, (call: Call) => unknown>>;

/** The paths of the pages that a browser opens, without a bearer, begin so. */
export const SIGN_IN_PAGES = "/sign-in/";

export interface Match {
  readonly handle: (call: Call) => unknown;
  readonly params: Params;
}

/** A fixed segment wins over a variable one, whatever the order of the table. */
export function createRouter(routes: Routes): (method: string, path: string) => Match | undefined {
  const table = Object.entries(routes)
    .map(([route, handle]) => ({ segments: segmentsOf(route.replace(" ", "/")), handle }))
    .sort((a, b) => variables(a.segments) - variables(b.segments));
  return (method, path) => {
    const given = segmentsOf(method + path);
    const route = table.find(
      ({ segments }) =>
        segments.length === given.length &&
        segments.every((segment, at) => segment.startsWith(":") || segment === given[at]),
    );
    const params = given.filter((_, at) => route?.segments[at]?.startsWith(":")).map(decoded);
    return route && { handle: route.handle, params: params as unknown as Params };
  };
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    throw invalid("The path is not encoded correctly.");
  }
}

const segmentsOf = (path: string): string[] => path.split("/").filter((segment) => segment !== "");

const variables = (segments: readonly string[]) =>
  segments.filter((segment) => segment.startsWith(":")).length;
