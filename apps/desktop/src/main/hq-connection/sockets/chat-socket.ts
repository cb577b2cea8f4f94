import { WebSocket } from "ws";
import type { MobileServerFrame } from "../../../shared/chat-frames.ts";
import { parseJson } from "../../../shared/json.ts";
import { parseMobileServerFrame } from "../../../shared/wire/server-frames.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { endWhenSilent } from "./heartbeat.ts";

/** Where and how a chat socket of the active HQ is opened. */
export interface GatewayChatConnection {
  /** Holds the chat token: never print it. */
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly capabilities: readonly string[];
}

/** A frozen HQ accepts the connection and never answers. */
const HANDSHAKE_TIMEOUT_MS = 10_000;

export function defaultSocketFactory({ url, headers }: GatewayChatConnection): WebSocket {
  try {
    const socket = new WebSocket(url, { headers, handshakeTimeout: HANDSHAKE_TIMEOUT_MS });
    // The close that follows an error decides what happens.
    socket.on("error", () => undefined);
    endWhenSilent(socket);
    return socket;
  } catch (error) {
    throw new Error(errorMessage(error).replaceAll(url, "<chat address>"));
  }
}

export const readServerFrame = (data: WebSocket.Data): MobileServerFrame =>
  parseMobileServerFrame(parseJson(String(data)));
