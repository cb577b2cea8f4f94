import { rmSync } from "node:fs";
import { createServer } from "node:net";
import { createInterface } from "node:readline";
import { operations } from "./operations.ts";

interface ControlCall {
  id: number;
  operation: keyof typeof operations;
  args: unknown[];
}

/** Answers each line, a call as JSON, with a line that holds its result or its error. */
export function openControl(path: string) {
  rmSync(path, { force: true });
  const server = createServer((socket) => {
    socket.on("error", () => {});
    createInterface(socket).on("line", async (line) => {
      const answer = await run(JSON.parse(line));
      socket.write(`${JSON.stringify(answer)}\n`);
    });
  });
  server.listen(path);
  server.unref();
}

async function run({ id, operation, args }: ControlCall) {
  try {
    const run = operations[operation] as (...args: unknown[]) => unknown;
    return { id, value: await run(...args) };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
