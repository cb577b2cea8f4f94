import { type SpawnOptions, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

export const root = join(import.meta.dirname, "..", "..");

export interface Finished {
  readonly code: number;
  /** What the command printed, both streams in order. */
  readonly output: string;
}

/** Runs a command to its end and keeps what it prints. */
export function capture(
  command: string,
  args: readonly string[],
  options: SpawnOptions = {},
): Promise<Finished> {
  return new Promise((resolve) => {
    const child = spawn(command, args, {
      cwd: root,
      ...options,
      stdio: ["ignore", "pipe", "pipe"],
    });
    let output = "";
    const keep = (text: Buffer) => {
      output += text;
    };
    child.stdout?.on("data", keep);
    child.stderr?.on("data", keep);
    child.on("error", (error) => resolve({ code: 127, output: error.message }));
    child.on("close", (code) => resolve({ code: code ?? 1, output }));
  });
}

/**
 * The script behind a command of a package, to be run with this Node. What stands for it in
 * "node_modules/.bin" needs a shell on Windows.
 */
export function packageScript(name: string, command = name): string {
  const folder = join(root, "node_modules", name);
  const { bin } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  return join(folder, typeof bin === "string" ? bin : bin[command]);
}

/** Runs a script that has to succeed. */
export async function runScript(
  script: string,
  args: readonly string[],
  options?: SpawnOptions,
): Promise<void> {
  const { code, output } = await capture(process.execPath, [script, ...args], options);
  if (code !== 0) throw new Error(`${[script, ...args].join(" ")} failed (${code})\n${output}`);
}

/** Shows a piece of work as one line that says how it went and how long it took. */
export async function step<T>(title: string, work: () => Promise<T>): Promise<T> {
  const began = performance.now();
  const seconds = () => `${((performance.now() - began) / 1000).toFixed(1)} s`;
  try {
    const result = await work();
    console.log(`  ✓ ${title} (${seconds()})`);
    return result;
  } catch (error) {
    console.log(`  ✗ ${title} (${seconds()})`);
    throw error;
  }
}

/** Waits for all of it, and fails with everything that went wrong. */
export async function together(works: readonly unknown[]): Promise<void> {
  const results = await Promise.allSettled(works);
  const faults = results.filter((result) => result.status === "rejected");
  if (faults.length > 0) throw new Error(faults.map(({ reason }) => reason.message).join("\n\n"));
}
