import { execFile } from "node:child_process";
import { promisify } from "node:util";

export interface ToolOptions {
  readonly timeout?: number;
  readonly maxBuffer?: number;
  readonly env?: Readonly<Record<string, string>>;
}

/** Runs a program of the system, never through a shell, and answers what it prints. */
export type RunTool = (
  command: string,
  args: readonly string[],
  options?: ToolOptions,
) => Promise<string>;

export const runTool: RunTool = async (command, args, { env, ...limits } = {}) => {
  const { stdout } = await promisify(execFile)(command, [...args], {
    ...limits,
    env: { ...process.env, ...env },
    killSignal: "SIGKILL",
    windowsHide: true,
  });
  return stdout;
};
