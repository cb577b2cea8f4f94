import { chmodSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { socketPath } from "../socket-path.ts";
import { onMessage, sendMessage } from "./lines.ts";
import { operations } from "./operations.ts";

interface Call {
  id: number;
  operation: keyof typeof operations;
  args: unknown[];
}

/** Answers each call with its result or its error. */
export function openControl(path: string) {
  rmSync(path, { force: true });
  const server = createServer((socket) => {
    onMessage(socket, async (call: Call) => sendMessage(socket, await run(call)));
  });
  server.on("error", ({ message }) => console.error(`There is no control socket: ${message}`));
  // A program that reaches this socket can do what the user can.
  server.listen(socketPath(path), () => chmodSync(path, 0o600));
  server.unref();
}

async function run({ id, operation, args }: Call) {
  try {
    const run = operations[operation] as (...args: unknown[]) => unknown;
    return { id, value: await run(...args) };
  } catch (error) {
    return { id, error: error instanceof Error ? error.message : String(error) };
  }
}
