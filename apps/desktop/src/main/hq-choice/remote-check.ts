import { closeError } from "../../shared/chat-errors.ts";
import { inTime } from "../../shared/in-time.ts";
import { clientFor } from "../hq-connection/active-hq/active-hq.ts";
import { endpointWithCapabilities, remoteEndpoint } from "../hq-connection/active-hq/endpoint.ts";
import { type VerifiedHq, verifyConversationGateway } from "../hq-connection/active-hq/hq-check.ts";
import {
  type ChatEndpoint,
  defaultSocketFactory,
  readServerFrame,
} from "../hq-connection/sockets/chat-socket.ts";
import type { RemoteHq } from "./relay-input.ts";

const HELLO_ACK_TIMEOUT_MS = 10_000;

/** Tries both addresses and both tokens: the management routes say nothing about the chat's. */
export async function checkRemoteHq({ profile, secrets }: RemoteHq): Promise<VerifiedHq> {
  const endpoint = remoteEndpoint(profile, secrets);
  const verified = await verifyConversationGateway(clientFor(endpoint));
  await greet(endpointWithCapabilities(endpoint, verified.capabilities));
  return verified;
}

async function greet(endpoint: ChatEndpoint): Promise<void> {
  const socket = defaultSocketFactory(endpoint);
  const firstMessage = new Promise<string>((resolve, reject) => {
    socket.on("message", (data) => resolve(String(data)));
    socket.on("close", (code, reason) =>
      reject(closeError(code, String(reason)) ?? new Error(`The chat socket closed (${code})`)),
    );
  });
  try {
    const tooLate = new Error("The chat did not answer");
    const answer = await inTime(firstMessage, HELLO_ACK_TIMEOUT_MS, tooLate);
    if (readServerFrame(answer).type !== "hello_ack") throw new Error("The chat did not greet");
  } finally {
    socket.terminate();
  }
}
