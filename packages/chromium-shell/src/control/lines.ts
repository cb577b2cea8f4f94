import type { Socket } from "node:net";
import { createInterface } from "node:readline";

/** Calls back with each message of the other side: one line of JSON. */
export function onMessage(socket: Socket, receive: (message: never) => void) {
  // A side that ends in the middle of it all is no error of this one.
  socket.on("error", () => {});
  createInterface(socket)
    .on("line", (line) => receive(JSON.parse(line) as never))
    .on("error", () => {});
}

export const sendMessage = (socket: Socket, message: object) =>
  socket.write(`${JSON.stringify(message)}\n`);
