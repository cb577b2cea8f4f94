import type { ClientRequestArgs } from "node:http";
import { connect } from "node:net";
import { WebSocket } from "ws";
import { clientHello } from "../../../shared/chat-commands.ts";
import { protocolError } from "../../../shared/chat-errors.ts";
import { type MobileServerFrame, serverFrame } from "../../../shared/chat-frames.ts";
import { parseHqJson } from "../../../shared/json.ts";
import { readAs } from "../../../shared/reader.ts";
import { errorMessage } from "../../lib/error-message.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import type { AssertHqThere } from "../management/hq-fetch.ts";
import { endWhenSilent } from "./heartbeat.ts";

/** The part of an HQ's endpoint that its chat sockets need. */
export type ChatEndpoint = Pick<
  GatewayEndpoint,
  "chatBaseUrl" | "chatToken" | "headers" | "capabilities" | "assertHqThere"
>;

/** A frozen HQ accepts the connection and never answers. */
const HANDSHAKE_TIMEOUT_MS = 10_000;

/** Opens a socket that says hello by itself. */
export function defaultSocketFactory(endpoint: ChatEndpoint): WebSocket {
  const { chatBaseUrl, chatToken, headers, capabilities, assertHqThere } = endpoint;
  // It holds the token: never print it.
  const url = `${chatBaseUrl}/ws/chat?token=${encodeURIComponent(chatToken)}`;
  try {
    const socket = new WebSocket(url, {
      headers,
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
      ...(assertHqThere && { createConnection: connectToProvenHq(assertHqThere) }),
    });
    // The close that follows an error decides what happens.
    socket.on("error", () => undefined);
    socket.once("open", () => socket.send(JSON.stringify(clientHello(capabilities))));
    endWhenSilent(socket);
    return socket;
  } catch (error) {
    throw new Error(errorMessage(error).replaceAll(url, "<chat address>"));
  }
}

/**
 * Looks for the HQ's process once the connection stands and before anything is written to it. A
 * process that is still there then has also taken the connection.
 */
const connectToProvenHq =
  (assertHqThere: AssertHqThere): ClientRequestArgs["createConnection"] =>
  ({ host, port }, done) => {
    const line = connect({ host: host ?? "127.0.0.1", port: Number(port) });
    line.once("error", (error) => done(error, line));
    line.once("connect", () =>
      assertHqThere().then(
        () => done(null, line),
        (error) => line.destroy(error),
      ),
    );
    return undefined;
  };

export function readServerFrame(data: WebSocket.Data): MobileServerFrame {
  const frame = readAs("chat frame", parseHqJson(String(data)), serverFrame);
  if (!frame) throw protocolError();
  return frame;
}
