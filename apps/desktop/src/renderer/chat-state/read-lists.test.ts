import { expect, test } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { readLists } from "./read-lists.ts";
import { listOf } from "./testing/fixtures.ts";

test("a screen that opens leaves standing why the agents did not load until there is an answer", async () => {
  const answer = Promise.withResolvers<AgentRecord[]>();
  const reads = [() => refuse("Full"), () => answer.promise];
  installFakeBridge({
    agentsList: () => reads.shift()?.() ?? refuse("Too many reads"),
    chatListConversations: async () => listOf([]),
  });
  const error = () => useAgentsStore.getState().error;
  await readLists();
  expect(error()).toBe("Full");
  const again = readLists();
  expect(error()).toBe("Full");
  answer.resolve([]);
  await again;
  expect(error()).toBeNull();
});
