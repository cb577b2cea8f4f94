import { rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { text } from "node:stream/consumers";
import { startSocket } from "./sockets.ts";

/** Tells the start that runs already of this one; answers what it says, or nothing without one. */
export async function askEarlierStart(): Promise<string | undefined> {
  return text(connect(startSocket)).catch(() => undefined);
}

/** Answers every later start until the returned function is called. */
export function answerLaterStarts(answer: () => string): () => void {
  // A start that was killed leaves its socket behind; a pipe of Windows goes with it.
  if (process.platform !== "win32") rmSync(startSocket, { force: true });
  const server = createServer((socket) => socket.on("error", () => {}).end(answer()));
  // A home with a long name or on a network drive may take no socket. Then only this is missing.
  server.on("error", () => {});
  server.listen(startSocket);
  return () => server.close();
}
