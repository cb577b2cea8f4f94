import type { AgentRecord } from "@orvanta/desktop/shared/agents.ts";
import type { ThreadPage } from "@orvanta/desktop/shared/work.ts";
import type { Scene } from "../../agent/steps.ts";
import type { Area, HqCore, Need } from "../area.ts";
import type { Limits } from "../limits.ts";
import { openTitledChat } from "../titled-chat.ts";
import { openExchange } from "./exchange.ts";

const TITLE = "Figures for March";

/** Agents that write to each other. */
export function openThreads(core: HqCore, limits: Limits): Area {
  const { agents } = core;
  const exchange = openExchange(core, limits);

  const threadsOf = (id: string) =>
    exchange
      .all()
      .map(({ thread }) => thread)
      .filter(({ participants }) => participants.some(({ agentId }) => agentId === id));

  const side = ({ id, name }: AgentRecord, conversationId = openTitledChat(core, id, TITLE)) => ({
    agentId: id,
    agentName: name,
    conversationId,
  });

  const writeToColleague = ({ agentId, conversationId }: Scene) => {
    const writer = agents.get(agentId);
    const colleague =
      agents.list().find(({ id, status }) => id !== agentId && status !== "disabled") ??
      agents.create(`${writer.name}'s colleague`, {});
    return [
      { say: `Let me ask ${colleague.name} about it.\n\n` },
      { act: () => exchange.begin([side(writer, conversationId), side(colleague)]) },
    ];
  };

  return {
    capabilities: ["long-horizon-v1"],
    routes: {
      "GET /agents/:id/threads": ({ params: [id] }): ThreadPage => {
        agents.get(id);
        return { items: threadsOf(id).toReversed(), nextCursor: null };
      },
      "GET /threads/:id": ({ params: [id] }) => {
        const { thread, messages } = exchange.get(id);
        return { thread, messages };
      },
      "POST /threads/:id/pause": ({ params: [id] }) => exchange.act(id, "pause"),
      "POST /threads/:id/resume": ({ params: [id] }) => exchange.act(id, "resume"),
      "POST /threads/:id/close": ({ params: [id] }) => exchange.act(id, "close"),
    },
    scenarios: [
      {
        command: "/thread",
        about: "a thread with another agent, which is paused after six replies",
        steps: [{ act: writeToColleague }],
      },
    ],
    // Who paused a thread knows about it.
    needsYou: () =>
      exchange.all().flatMap(({ thread, updatedAt }): Need[] => {
        const { id, state, pausedReason, participants } = thread;
        const [first] = participants;
        if (!first || state !== "paused" || pausedReason === "user") return [];
        const names = participants.map((one) => agents.find(one.agentId)?.name ?? one.agentName);
        const title = `${names.join(" and ")} are paused`;
        const ref = { threadId: id };
        return [{ id: `thread:${id}`, kind: "thread", ...first, title, createdAt: updatedAt, ref }];
      }),
    furnish: ([, , juno, pablo]) => void exchange.begin([side(pablo), side(juno)]),
    forgetAgent(id) {
      for (const thread of threadsOf(id)) exchange.act(thread.id, "close");
    },
    close: exchange.close,
  };
}
