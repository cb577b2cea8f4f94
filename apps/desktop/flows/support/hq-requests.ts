import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";

export interface HqRequest {
  readonly method: string;
  readonly path: string;
  readonly status: number | "broken off";
  readonly ifMatch?: string;
  readonly body?: unknown;
}

/** What an application asked of its HQ so far under "POST /agents" or a pattern for such a line. */
export function hqRequests(data: string, route: string | RegExp): HqRequest[] {
  return logEntries<HqRequest>(data).filter(({ method, path }) =>
    typeof route === "string" ? `${method} ${path}` === route : route.test(`${method} ${path}`),
  );
}

/** The frames of one type that it sent over its chat sockets. */
export function hqFrames(data: string, type: string): Record<string, unknown>[] {
  return logEntries<{ frame?: Record<string, unknown> }>(data).flatMap(({ frame }) =>
    frame?.type === type ? [frame] : [],
  );
}

function logEntries<Entry>(data: string): Entry[] {
  return globSync(join(data, "orvanta/*/requests.jsonl"))
    .flatMap((log) => readFileSync(log, "utf8").split("\n").slice(0, -1))
    .map((line) => JSON.parse(line));
}
