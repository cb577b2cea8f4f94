/*
 * Checks when readLists asks the bridge for the agents again, and which error the agents store
 * shows meanwhile. Both tests run the store over a fake bridge.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { readLists } from "./read-lists.ts";
import { listOf } from "./testing/fixtures.ts";

beforeEach(resetHqStores);

test("a screen that opens leaves standing why the agents did not load until there is an answer", async () => {
  const answer = Promise.withResolvers<AgentRecord[]>();
  // Reads take these in order: the first refuses, the second stays open until the test resolves
  // it.
  const reads = [() => refuse("Full"), () => answer.promise];
  installFakeBridge({
    agentsList: () => reads.shift()?.() ?? refuse("Too many reads"),
    chatListConversations: async () => listOf([]),
  });
  const error = () => useAgentsStore.getState().error;
  await readLists();
  expect(error()).toBe("Full");
  // Not awaited, so that the error can be looked at while the read is still open. The failed read
  // was forgotten, which is why this one asks again within the 3000 ms.
  const again = readLists();
  expect(error()).toBe("Full");
  answer.resolve([]);
  await again;
  expect(error()).toBeNull();
});

test("a screen that opens a moment later reads again where an agent came in between", async () => {
  const agentsList = vi.fn(async (): Promise<AgentRecord[]> => []);
  const bridge = installFakeBridge({ agentsList, chatListConversations: async () => listOf([]) });
  await readLists();
  await readLists();
  expect(agentsList).toHaveBeenCalledTimes(1);
  // Calls `forget` through onAgentsChange, so the next call can't share the earlier promise.
  bridge.emit("onGatewayEvent", "agent:registered", "");
  await readLists();
  expect(agentsList).toHaveBeenCalledTimes(2);
});
