// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { GoalRecord } from "../../../shared/work.ts";
import { useGoalStore } from "../../chat-state/goal-store.ts";
import {
  bootstrap,
  delivered,
  pendingInput,
  storedRun,
} from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { dates, openChat, plans, show } from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";
import { GoalControls } from "../goal/goal-controls.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const click = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

const todoCall = (id: string, statuses: string[], isError = false): MobileAgentEvent[] => {
  const todos = statuses.map((status, index) => ({ content: `Step ${index}`, status }));
  return [
    { type: "tool_use_start", id, name: "todowrite", input: { todos } },
    { type: "tool_result", id, name: "todowrite", content: "", isError },
  ];
};

const withReply = (chat: ConversationSummary, events: MobileAgentEvent[]) => {
  const messages = storedRun("run", 0).map((message) =>
    message.role === "assistant"
      ? { ...message, content: { type: "assistant", events } as const }
      : message,
  );
  return bootstrap({ messages }, chat);
};

const tasks = () => screen.queryByRole("region", { name: "Tasks" })?.querySelector("header");
const FIRST = todoCall("first", ["completed", "in_progress", "pending"]);
const FIRST_SHOWN = "Tasks: 1/3 completed · 1 in progress";

test.each([
  ["a later list", todoCall("later", ["pending"]), "Tasks: 0/1 completed"],
  ["a failed call", todoCall("later", ["pending"], true), FIRST_SHOWN],
  ["a call that never ended", todoCall("later", ["pending"]).slice(0, 1), FIRST_SHOWN],
  ["an empty list", todoCall("later", []), undefined],
])("the pinned to-dos after %s", async (_, later, shown) => {
  const { hq } = await openChat();
  hq.c2 = withReply(dates, [...FIRST, ...later]);
  await show(dates);
  expect(tasks()?.textContent).toBe(shown);
});

test("of a long list the task that the agent works on is in sight", async () => {
  const { hq } = await openChat();
  hq.c2 = withReply(dates, FIRST);
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  onTestFinished(() => void scroll.mockRestore());
  await show(dates);
  expect(scroll.mock.contexts).toContain(screen.getByText("Step 1").parentElement);
});

test("a list that is done or left undone stays dismissed in its own chat only", async () => {
  const { hq } = await openChat();
  hq.c1 = withReply(plans, todoCall("call", ["completed"]));
  hq.c2 = withReply(dates, todoCall("call", ["completed", "in_progress"]));
  await show(dates);
  click("Dismiss task list");
  await show(plans);
  expect(tasks()).toBeTruthy();
  await show(dates);
  expect(tasks()).toBeUndefined();
});

test("a running reply's sub-agents stay on show when a steer divides it", async () => {
  const { hq } = await openChat();
  await show(dates);
  const started = { type: "subagent_started", subagentId: "s1", background: true };
  hq.c1 = withReply({ ...plans, status: "running", activeTurnId: "run" }, [started]);
  await show(plans);
  const steer = pendingInput("steer", { kind: "steer" });
  await act(() => useChatStore.getState().applyFrame(delivered(1, steer, "run")));
  const strip = screen.getByRole("region", { name: "Sub-agents at work" });
  expect(strip.textContent).toBe("1 agent · 1 running");
});

let cursor = 0;

/** Both chats have a goal in this state, and the second is on show. */
async function openGoals(
  state: Pick<GoalRecord, "status" | "reason">,
  answers: Partial<BridgeApi> = {},
) {
  const goalOf = (conversationId: string): GoalRecord => ({
    id: `goal-${conversationId}`,
    agentId: "a1",
    conversationId,
    controlRevision: 1,
    objective: `Finish ${conversationId}`,
    criteria: [],
    scopeRevision: 1,
    evidence: [],
    limits: { maxIterations: 1, maxDurationMs: 1, maxProviderRequests: 1, maxTokens: null },
    createdBy: "user",
    pursuingDurationMs: 0,
    usage: { usdEstimate: null },
    updatedAt: "2026-01-01T00:00:00Z",
    ...state,
  });
  const { hq } = await openChat({
    goalGet: async (id) => ({ cursor: cursor++, agentId: "a1", goal: goalOf(id) }),
    ...answers,
  });
  for (const chat of [plans, dates]) {
    const goal = { ...goalOf(chat.id), checksVerified: 0, checksTotal: 0, iteration: 1 };
    hq[chat.id] = withReply({ ...chat, goal, revision: chat.revision + 1 }, FIRST);
  }
  await show(dates);
  await after(20);
}

test.each([
  ["active", undefined, "Working", ["Pause"]],
  ["waiting", "retry_delay", "Waiting to retry", ["Pause"]],
  ["waiting", "daily_limit", "Waiting · daily limit reached", ["Raise limit"]],
  ["waiting", undefined, "Waiting for input", ["Resume"]],
  ["limit_reached", undefined, "Limit reached", ["Resume"]],
  ["completed", undefined, "Completed", []],
  ["dreaming", undefined, "Goal", []],
])("a goal that is %s (%s) reads “%s” and offers %j", async (status, code, label, offered) => {
  await openGoals({ status: status as GoalRecord["status"], ...(code && { reason: { code } }) });
  const band = within(screen.getByRole("region", { name: `Goal: ${label}` }));
  const commands = band.queryAllByText(/^(Pause|Resume|Raise limit)$/);
  expect(commands.map(({ textContent }) => textContent)).toEqual(offered);
  // A goal that can still be steered takes the place of the to-dos.
  expect(tasks() === undefined).toBe(offered.length > 0);
});

test("an HQ that is away is asked for no goal, and for all of them once it is back", async () => {
  const goalGet = vi.fn<BridgeApi["goalGet"]>(async () => null);
  await openGoals({ status: "completed" }, { goalGet });
  goalGet.mockClear();
  const turnOnline = (gatewayOnline: boolean) =>
    act(async () => useChatStore.setState({ gatewayOnline }));
  await turnOnline(false);
  await show(plans);
  expect(goalGet).not.toHaveBeenCalled();
  await turnOnline(true);
  expect(goalGet).toHaveBeenCalledWith(plans.id);
});

test("a blocked goal says why without opening its details", async () => {
  const reason = { code: "key", message: "The key was refused.", repairAction: "Renew it." };
  await openGoals({ status: "blocked", reason });
  screen.getByText("The key was refused. Renew it.");
  expect(screen.queryByRole("region", { name: "Goal details" })).toBeNull();
});

test("an open edit or question doesn't follow to the goal of another chat", async () => {
  await openGoals({ status: "paused" });
  click("Show goal details");
  await show(plans);
  click("Show goal details");
  click("Edit");
  await show(dates);
  expect(screen.queryByLabelText("Objective")).toBeNull();
  click("Clear");
  await show(plans);
  expect(screen.queryByText(/Clear this goal\?/)).toBeNull();
  expect(screen.getByRole("button", { name: "Edit" })).toBeTruthy();
});

test("whoever has left a goal's chat is told that it could not be paused", async () => {
  const pausing = Promise.withResolvers<never>();
  await openGoals({ status: "active" }, { goalCommand: () => pausing.promise });
  click("Pause");
  await after(0);
  await show(plans);
  pausing.reject(new Error("Busy."));
  await after(20);
  const { toast } = useUndoToastStore.getState();
  expect(toast?.message).toBe("The goal could not be changed: Busy.");
});

test("what was typed for one goal doesn't stand in the editor of the chat's next one", () => {
  for (const [goalId, objective] of Object.entries({ first: "Pack", next: "Unpack" })) {
    const goal = { conversationId: "c1", goalId, objective, editable: true, pending: undefined };
    render(<GoalControls {...goal} onEdit={() => {}} onClear={() => {}} />);
    click("Edit");
    const editor = screen.getByLabelText<HTMLTextAreaElement>("Objective");
    expect(editor.value).toBe(objective);
    fireEvent.change(editor, { target: { value: "Pack the blue bag" } });
    cleanup();
  }
});

test("an objective that was changed elsewhere is replaced only by saving again", async () => {
  const goalCommand = vi.fn<BridgeApi["goalCommand"]>(() => new Promise(() => {}));
  await openGoals({ status: "paused" }, { goalCommand });
  click("Show goal details");
  click("Edit");
  fireEvent.change(screen.getByLabelText("Objective"), { target: { value: "Mine" } });
  act(() =>
    useGoalStore.setState(({ snapshots }) => ({
      snapshots: Object.fromEntries(
        Object.entries(snapshots).map(([id, snapshot]) => [
          id,
          snapshot?.goal
            ? { ...snapshot, goal: { ...snapshot.goal, objective: "Theirs" } }
            : snapshot,
        ]),
      ),
    })),
  );
  click("Save");
  expect(screen.getByRole("alert").textContent).toMatch(/has changed since .* “Theirs”$/);
  expect(goalCommand).not.toHaveBeenCalled();
  click("Save");
  await after(0);
  expect(goalCommand.mock.lastCall?.[1].operation).toEqual({ type: "edit", objective: "Mine" });
});

test("the goal of a disabled agent doesn't seem to be worked on", async () => {
  await openGoals({ status: "active" });
  const band = () => screen.getByRole("region", { name: /^Goal/ }).getAttribute("aria-label");
  expect(band()).toBe("Goal: Working");
  act(() =>
    useAgentsStore.setState(({ agents }) => ({
      agents: agents.map((agent) => ({ ...agent, status: "disabled" })),
    })),
  );
  expect(band()).toBe("Goal: Waiting · the agent is disabled");
  // Untouched from then on, it sinks below the chats that are listed.
  act(() => useChatStore.setState({ conversations: [] }));
  expect(band()).toBe("Goal: Waiting · the agent is disabled");
});
