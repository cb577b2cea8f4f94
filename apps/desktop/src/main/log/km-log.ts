import { createWriteStream, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { formatLogArg } from "./format-log-value.ts";

const LEVELS = { info: "INFO", warn: "WARN", error: "ERROR" } as const;

type ConsoleWriters = Pick<Console, keyof typeof LEVELS>;

const mirrored = new WeakSet<ConsoleWriters>();

/** From now on, what the console says also goes to the end of the log file. */
export function initKmLogging(path: string, target: ConsoleWriters = console): void {
  if (mirrored.has(target)) return;
  mkdirSync(dirname(path), { recursive: true });
  mirrored.add(target);

  const file = createWriteStream(path, { flags: "a" });
  const warn = target.warn.bind(target);
  file.once("error", (error) => warn(`[km] the log file can't be written: ${error.message}`));
  // Later failures are the same one; without a listener they would end the process.
  file.on("error", () => undefined);
  file.write(`\n--- KM starting at ${new Date().toISOString()} ---\n`);

  for (const [method, level] of Object.entries(LEVELS) as [keyof ConsoleWriters, string][]) {
    const write = target[method].bind(target);
    target[method] = (...args: unknown[]) => {
      write(...args);
      const text = args.map(formatLogArg).join(" ");
      file.write(`[${new Date().toISOString()}] ${level} ${text}\n`);
    };
  }
}

/** The terminal that started the application may close before it; writing then must not end it. */
export function surviveClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
}
