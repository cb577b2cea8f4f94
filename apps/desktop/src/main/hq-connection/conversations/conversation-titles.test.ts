import { afterEach, expect, it } from "vitest";
import {
  type ConversationRef,
  type ConversationSummary,
  UNTITLED,
} from "../../../shared/conversations.ts";
import { GatewayHttpError } from "../../lib/failures.ts";
import {
  type Answer,
  type AnsweringServer,
  startAnsweringServer,
} from "../testing/answering-server.ts";
import { summary } from "../testing/conversation-fixtures.ts";
import { createConversationController } from "./conversation-controller.ts";
import type { ConversationPatch } from "./conversation-repository.ts";
import { titleConversation } from "./conversation-titles.ts";

const ref: ConversationRef & { agentId: string } = { id: "c", origin: "gateway", agentId: "ada" };

let server: AnsweringServer;
afterEach(() => server.close());

/** The renames that a first message leads to; the first ones meet a conflict. */
async function renames(setting: { answer?: Answer; titles?: string[]; conflicts?: number }) {
  const { answer = { body: { title: " Tea party " } }, titles = [], conflicts = 0 } = setting;
  server = await startAnsweringServer(() => answer);
  const made: [number, ConversationPatch][] = [];
  const conversations = {
    ...createConversationController(),
    find: async () =>
      ({
        ...summary({ title: titles.shift() ?? UNTITLED, revision: made.length + 1 }),
      }) as ConversationSummary,
    async patch(_ref: ConversationRef, revision: number, patch: ConversationPatch) {
      made.push([revision, patch]);
      if (made.length > conflicts) return {} as ConversationSummary;
      const record = { code: "revision_conflict", error: "Changed.", retryable: true } as const;
      throw new GatewayHttpError(409, "patchConversation", "", record);
    },
  };
  const endpoint = {
    mode: "local",
    managementBaseUrl: server.url,
    chatBaseUrl: "",
    managementToken: "bearer",
    chatToken: "",
    headers: {},
    capabilities: [],
  } as const;
  await titleConversation({ endpoint, conversations }, ref, "Plan it").catch(() => undefined);
  expect(server.requests).toMatchObject([
    { line: "POST /agents/ada/conversation-title", body: { text: "Plan it" } },
  ]);
  return made;
}

const title = "Tea party";

it.each<[string, Parameters<typeof renames>[0], unknown]>([
  ["takes the HQ's title", {}, [[1, { title }]]],
  [
    "tries once more after a conflict",
    { conflicts: 1 },
    [
      [1, { title }],
      [2, { title }],
    ],
  ],
  [
    "gives up at the second conflict",
    { conflicts: 2 },
    [
      [1, { title }],
      [2, { title }],
    ],
  ],
  ["keeps a title that the user gave meanwhile", { titles: ["Mine"] }, []],
  ["keeps it after a conflict too", { conflicts: 1, titles: [UNTITLED, "Mine"] }, [[1, { title }]]],
  ["leaves a blank title out", { answer: { body: { title: "  " } } }, []],
  ["does without one when the HQ fails", { answer: { status: 500 } }, []],
])("%s", async (_case, setting, made) => {
  expect(await renames(setting)).toEqual(made);
});
