import { rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { socketPath } from "@orvanta/chromium-shell/socket-path";
import { checkoutSocket, startSocket } from "./sockets.ts";

const PATIENCE_MS = 5000;
/** A suspended process takes the call, and never answers. */
const SILENT = "An earlier start doesn't answer. If Ctrl+Z has suspended it, `fg` continues it.";

/** Tells the start that runs already of this one; answers what it says, or nothing without one. */
export const askEarlierStart = () => ask(startSocket);

/** Answers every later start until the returned function is called. */
export const answerLaterStarts = (answer: () => string) => listen(startSocket, answer);

/** Tells installations that a window may still load what they would replace. */
export const holdCheckout = () => listen(checkoutSocket, () => "held");

export const isCheckoutHeld = async () => (await ask(checkoutSocket)) !== undefined;

async function ask(socket: string): Promise<string | undefined> {
  const answer = text(connect(socketPath(socket))).catch(() => undefined);
  return Promise.race([answer, sleep(PATIENCE_MS, SILENT, { ref: false })]);
}

function listen(path: string, answer: () => string): () => void {
  // A start that was killed leaves its socket behind; a pipe of Windows goes with it.
  if (process.platform !== "win32") rmSync(path, { force: true });
  const server = createServer((socket) => socket.on("error", () => {}).end(answer()));
  // A home on a network drive may take no socket. Then only this is missing.
  server.on("error", () => {});
  server.listen(socketPath(path));
  return () => server.close();
}
