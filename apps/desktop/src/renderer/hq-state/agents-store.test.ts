import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { agentListStatus, useAgentsStore } from "./agents-store.ts";

const { getState } = useAgentsStore;
type AgentsStore = ReturnType<typeof getState>;
const agent = { id: "a1" } as AgentRecord;

beforeEach(resetHqStores);

test("agents are listed as the HQ last told, whatever fails", async () => {
  installFakeBridge({ agentsList: () => refuse("HQ not running") });
  expect(agentListStatus(getState())).toBe("loading");
  await getState().loadAgents();
  expect([agentListStatus(getState()), getState().error]).toEqual(["failed", "HQ not running"]);

  installFakeBridge({ agentsList: async () => [agent], agentsUpdate: () => refuse("No") });
  await getState().loadAgents();
  expect(agentListStatus(getState())).toBe("ready");
  await expect(getState().updateAgent("a1", { name: "x" })).rejects.toThrow("No");

  installFakeBridge({
    agentsList: () => refuse("Full"),
    agentsDisable: async () => {},
  });
  await getState().disableAgent(agent.id);
  expect([agentListStatus(getState()), getState().error]).toEqual(["stale", "Full"]);
  expect(getState().agents).toMatchObject([{ status: "disabled" }]);
});

test("agents that several ask for at once are drawn once", async () => {
  installFakeBridge({ agentsList: async () => [{ ...agent }] });
  const drawn = new Set<AgentsStore["agents"]>();
  onTestFinished(useAgentsStore.subscribe(({ agents }) => void drawn.add(agents)));
  await Promise.all([getState().loadAgents(), getState().loadAgents()]);
  expect([...drawn]).toEqual([[], [agent]]);
});

test("agents are not brought back by a read that was overtaken", async () => {
  const slow = Promise.withResolvers<AgentRecord[]>();
  const answers = [slow.promise];
  installFakeBridge({ agentsList: async () => answers.pop() ?? [] });
  const overtaken = getState().loadAgents();
  await getState().loadAgents();
  slow.resolve([agent]);
  await overtaken;
  expect(agentListStatus(getState())).toBe("empty");
});

test.each<[string, (store: AgentsStore) => Promise<void>, Partial<AgentRecord>]>([
  [
    "to work in the HQ's own folder",
    ({ updateAgent }) => updateAgent("a1", { workspace: "" }),
    { config: { workspace: "/hq/workspaces/a1" } },
  ],
  [
    "to have all plugins",
    ({ updateAgent }) => updateAgent("a1", { plugins: null }),
    { config: { model: "m" } },
  ],
  ["to be on", ({ enableAgent }) => enableAgent("a1"), { status: "registered" }],
])("an agent is known %s again although the answer was lost", async (_, change, listed) => {
  const lost = () => Promise.reject(answerLost());
  installFakeBridge({
    agentsUpdate: lost,
    agentsEnable: lost,
    agentsList: async () => [{ ...agent, ...listed }],
  });
  await change(getState());
  expect(getState().agents).toMatchObject([listed]);
});

test("an agent is counted as deleted once the HQ has removed it", async () => {
  const { calls } = installFakeBridge({
    agentsRemove: async () => {},
    agentsList: async () => [],
    analyticsTrack: async () => {},
  });
  await getState().removeAgent("a1");
  expect(calls.map(([name]) => name)).toEqual(["agentsRemove", "agentsList", "analyticsTrack"]);
});

test("of two changes of one agent none is lost and both are told late, and others don't wait", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const slow = Promise.withResolvers<void>();
  const held: Record<string, readonly string[]> = { a1: [], a2: [] };
  const record = (id: string) => ({ ...agent, id, config: { mcpServers: held[id] ?? [] } });
  installFakeBridge({
    agentsList: async () => Object.keys(held).map(record),
    async agentsUpdate(id, { mcpServers = [] }) {
      if (id === "a1" && mcpServers?.length === 1) await slow.promise;
      held[id] = mcpServers ?? [];
      return record(id);
    },
  });
  const said: string[] = [];
  const assign = (id: string, name: string) =>
    untilKnown(
      getState().rewriteAgent(id, ({ config }) => ({
        mcpServers: [...(config?.mcpServers ?? []), name],
      })),
      () => said.push(name),
    );
  const changes = [assign("a1", "x"), assign("a1", "y"), assign("a2", "z")];
  await vi.advanceTimersByTimeAsync(20_000);
  expect([held, said]).toEqual([{ a1: [], a2: ["z"] }, ["x", "y"]]);
  slow.resolve();
  await Promise.all(changes);
  expect(held.a1).toEqual(["x", "y"]);
});

test("a change that waited long behind one that nobody could tell of isn't made by itself any more", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAway = false;
  const { calls } = installFakeBridge({
    agentsList: async () => (isAway ? refuse("HQ not running") : [agent]),
    agentsUpdate: () => Promise.reject(answerLost()),
  });
  const rename = (name: string) =>
    untilKnown(
      getState().rewriteAgent("a1", () => ({ name })),
      () => {},
    ).catch(({ message }: Error) => message);
  const changes = [rename("Ada")];
  await vi.advanceTimersByTimeAsync(0);
  isAway = true;
  changes.push(rename("Bea"));
  await vi.advanceTimersByTimeAsync(3_600_000);
  isAway = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await Promise.all(changes)).at(-1)).toBe("HQ was away, so this was not done. Try again.");
  expect(calls.filter(([method]) => method === "agentsUpdate")).toHaveLength(1);
});
