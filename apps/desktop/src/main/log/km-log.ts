import { appendFileSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { errorMessage } from "../lib/error-message.ts";
import { formatLogArg } from "./format-log-value.ts";

const LEVELS = { info: "INFO", warn: "WARN", error: "ERROR" } as const;

type ConsoleWriters = Pick<Console, keyof typeof LEVELS>;

interface Mirror {
  /** What was said before the log's place was known. */
  readonly early: string[];
  write?: (text: string) => void;
}

/**
 * With these words Electron repeats each failure that a page is told, and what caused it. The door
 * for the pages has written it down, without the secrets that such a text may hold.
 */
const RETOLD = /^Error occurred in handler for '(?!clerk:)/;

const mirrors = new WeakMap<ConsoleWriters, Mirror>();

/** From now on, what the console says is kept for the log file. */
export function mirrorConsole(target: ConsoleWriters = console): Mirror {
  const known = mirrors.get(target);
  if (known) return known;
  const mirror: Mirror = { early: [] };
  mirrors.set(target, mirror);
  for (const [method, level] of Object.entries(LEVELS) as [keyof ConsoleWriters, string][]) {
    const write = target[method].bind(target);
    target[method] = (...args: unknown[]) => {
      if (RETOLD.test(String(args[0]))) return;
      write(...args);
      const line = `[${new Date().toISOString()}] ${level} ${args.map(formatLogArg).join(" ")}\n`;
      if (mirror.write) mirror.write(line);
      else mirror.early.push(line);
    };
  }
  return mirror;
}

/** What the console says goes to the end of this file. */
export function initKmLogging(path: string, target: ConsoleWriters = console): void {
  const mirror = mirrorConsole(target);
  if (mirror.write) return;
  mkdirSync(dirname(path), { recursive: true });
  let isNoted = false;
  mirror.write = (text) => {
    try {
      // Not later: the last words before the process ends are those that are looked for.
      appendFileSync(path, text);
    } catch (error) {
      if (isNoted) return;
      isNoted = true;
      target.warn(`[km] the log file can't be written: ${errorMessage(error)}`);
    }
  };
  const start = `\n--- KM starting at ${new Date().toISOString()} ---\n`;
  mirror.write(start + mirror.early.splice(0).join(""));
}

/** The terminal that started the application may close before it; writing then must not end it. */
export function surviveClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
