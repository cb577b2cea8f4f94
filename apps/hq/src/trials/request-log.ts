import { rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@orvanta/desktop/shared/records.ts";

const MAX_BYTES = 10 * 1024 * 1024;
const LONG_TEXT = 2000;
/** Of a connector. */
const SECRET_FIELDS = ["env", "auth", "headers"];

export interface RequestLog {
  http(entry: {
    readonly method: string;
    readonly path: string;
    readonly status: number | "broken off";
    /** What the client says it can do. */
    readonly capabilities?: unknown;
    readonly ifMatch?: string | undefined;
    readonly body?: unknown;
  }): void;
  /** A frame that a client sent. */
  frame(frame: unknown): void;
}

/**
 * "requests.jsonl" in the data folder: what the application asked, for tests and developers. It holds
 * all that people write, for longer than their chats last, so there is none unless somebody wants it.
 */
export function createRequestLog(dataDir: string, env = process.env): RequestLog {
  const path = join(dataDir, "requests.jsonl");
  if (!env.ORVANTA_HQ_REQUEST_LOG) {
    rmSync(path, { force: true });
    return { http: () => undefined, frame: () => undefined };
  }
  let size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  const write = (entry: object) => {
    const line = `${JSON.stringify({ at: new Date().toISOString(), ...entry }, forLog)}\n`;
    // An HQ runs for months, and its health is asked for every few seconds.
    const isFull = size > MAX_BYTES;
    try {
      writeFileSync(path, line, { flag: isFull ? "w" : "a" });
      size = (isFull ? 0 : size) + line.length;
    } catch {
      // On a full disk the HQ still has answers to give.
    }
  };
  return {
    http: ({ body, ...entry }) =>
      // Credentials never stand in a log.
      write(entry.path.includes("/credentials") ? entry : { ...entry, body }),
    frame: (frame) => write({ frame: withoutTyping(frame) }),
  };
}

/** The user takes over an agent's browser to sign in: what they type there is a password. */
function withoutTyping(frame: unknown): unknown {
  if (!isRecord(frame) || !isRecord(frame.input)) return frame;
  const { kind } = frame.input;
  return kind === "key" || kind === "text" ? { ...frame, input: { kind } } : frame;
}

function forLog(key: string, value: unknown): unknown {
  if (SECRET_FIELDS.includes(key)) return "(left out)";
  const isLong = typeof value === "string" && value.length > LONG_TEXT;
  return isLong ? `(${value.length} characters)` : value;
}
