/*
 * Starts a real HQ inside the test process, in a temporary folder unless one is given, and hands
 * out the ways to talk to it: the management client, plain requests and chat sockets. The trial
 * file ties the test to the running HQ: setTrial rewrites it, and the HQ picks up the change by
 * itself. A test ends with remove, or with close if the folder is to be used again.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { MessageFrame } from "@orvanta/desktop/shared/chat-commands.ts";
import type { HqConversationSummary } from "@orvanta/desktop/shared/conversations.ts";
import { GatewayManagementClient } from "../../../desktop/src/main/hq-connection/management/gateway-management-client.ts";
import { startHq } from "../hq.ts";
import { readLaunchOptions } from "../process/launch-options.ts";
import { replaceJson } from "../store/replace-file.ts";
import { createTrials, type Trial } from "../trials/trial-file.ts";
import { connectChat } from "./chat-client.ts";

export const BEARERS = { management: "management-secret", chat: "chat-secret" };

export type TestHq = Awaited<ReturnType<typeof startTestHq>>;

/** An HQ in this process, in a folder of its own, that plays fast. */
export async function startTestHq(trial: Trial = {}, given?: string) {
  const dataDir = given ?? mkdtempSync(join(tmpdir(), "hq-test-"));
  // Replaces the whole trial, so an empty one turns off what an earlier call turned on; only the
  // speed of 50 stays, unless the trial names its own.
  const setTrial = (next: Trial) =>
    replaceJson(join(dataDir, "trial.json"), { speed: 50, ...next });
  setTrial(trial);
  const hq = await startHq({
    options: readLaunchOptions(["--data-dir", dataDir]),
    bearers: BEARERS,
    trials: createTrials(dataDir),
    onShutdown: () => undefined,
  });
  const baseUrl = `http://127.0.0.1:${hq.managementPort}`;
  const client = new GatewayManagementClient(baseUrl, BEARERS.management);
  const chatAddress = (token: string) => `ws://127.0.0.1:${hq.channelPort}/ws/chat?token=${token}`;

  return {
    dataDir,
    baseUrl,
    client,
    chatAddress,
    setTrial,
    /** For the routes that the management client doesn't have. */
    async request<Body = Record<string, unknown>>(method: string, path: string, body?: unknown) {
      const answer = await fetch(baseUrl + path, {
        method,
        headers: { authorization: `Bearer ${BEARERS.management}` },
        ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      });
      // An error status comes back as a value; a broken connection or an answer that isn't JSON
      // rejects.
      return { status: answer.status, body: (await answer.json()) as Body };
    },
    needsYou: async () => (await client.listNeedsYou())?.items,
    async newConversation(): Promise<HqConversationSummary> {
      const [agent] = await client.listAgents();
      return client.createConversation(agent?.id ?? "", randomUUID());
    },
    /** A socket that follows the conversation. */
    async follow(conversation: HqConversationSummary, sinceSeq = 0) {
      const chat = await connectChat(chatAddress(BEARERS.chat));
      await chat.hello();
      await chat.subscribe(conversation, sinceSeq);
      return chat;
    },
    close: hq.close,
    remove() {
      // Closed first, since the HQ works in the folder that goes next, even if the caller gave it.
      hq.close();
      rmSync(dataDir, { recursive: true });
    },
  };
}

/**
 * Each call makes a new id, so to send the same message twice a test has to keep the frame. What
 * stands in more wins over the defaults.
 */
export const messageTo = (
  { id: conversationId, agentId }: HqConversationSummary,
  text: string,
  more: Partial<MessageFrame> = {},
): MessageFrame => ({
  type: "message",
  id: randomUUID(),
  agentId,
  channelId: "kelmora",
  conversationId,
  text,
  resumable: true,
  ...more,
});
