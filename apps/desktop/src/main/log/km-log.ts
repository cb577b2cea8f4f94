import { createWriteStream, mkdirSync, type WriteStream } from "node:fs";
import { dirname } from "node:path";
import { formatLogArg } from "./format-log-value.ts";

const LEVELS = { info: "INFO", warn: "WARN", error: "ERROR" } as const;

type ConsoleWriters = Pick<Console, keyof typeof LEVELS>;

interface Mirror {
  /** What was said before the log's place was known. */
  readonly early: string[];
  file?: WriteStream;
}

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
      write(...args);
      const line = `[${new Date().toISOString()}] ${level} ${args.map(formatLogArg).join(" ")}\n`;
      if (mirror.file) mirror.file.write(line);
      else mirror.early.push(line);
    };
  }
  return mirror;
}

/** What the console says goes to the end of this file. */
export function initKmLogging(path: string, target: ConsoleWriters = console): void {
  const mirror = mirrorConsole(target);
  if (mirror.file) return;
  mkdirSync(dirname(path), { recursive: true });
  const file = createWriteStream(path, { flags: "a" });
  mirror.file = file;
  file.once("error", (error) =>
    target.warn(`[km] the log file can't be written: ${error.message}`),
  );
  // Later failures are the same one; without a listener they would end the process.
  file.on("error", () => undefined);
  file.write(`\n--- KM starting at ${new Date().toISOString()} ---\n`);
  for (const line of mirror.early.splice(0)) file.write(line);
}

/** The terminal that started the application may close before it; writing then must not end it. */
export function surviveClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
