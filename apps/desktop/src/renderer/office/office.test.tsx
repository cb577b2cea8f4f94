// @vitest-environment happy-dom

import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import type { MobileSequencedFrame } from "../../shared/chat-frames.ts";
import type { ConversationSummary } from "../../shared/conversations.ts";
import type { AutonomyStatus, NeedsYouItem } from "../../shared/work.ts";
import { refOf } from "../chat-state/conversation-keys.ts";
import {
  accepted,
  bootstrap,
  c1,
  done,
  event,
  failed,
  listOf,
  storedRun,
  summary,
  word,
} from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { after, openWindow } from "../testing/open-window.tsx";
import { useOfficeStore } from "./store/office-store.ts";
// The router loads the page when it is first opened, which faked time doesn't wait for.
import "./office-page.tsx";

// Every drawing of a character asks for its wording.
const drawn = vi.hoisted(() => new Set<string>());
vi.mock("./model/wording.ts", async (original) => {
  const wording = await original<typeof import("./model/wording.ts")>();
  const glyphText: typeof wording.glyphText = (character) => {
    drawn.add(character.agentId);
    return wording.glyphText(character);
  };
  return { ...wording, glyphText };
});

beforeEach(() => {
  vi.useFakeTimers();
  // This document plays no animations, and somebody may always get up.
  Object.assign(Element.prototype, { animate: () => undefined });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const agent = (n: number) =>
  ({
    id: `a${n}`,
    name: `Agent ${n}`,
    status: "active",
    config: {},
    registeredAt: `${n}`,
  }) as AgentRecord;
const runningChat = (n: number) =>
  summary({
    id: `c${n}`,
    agentId: `a${n}`,
    status: "running",
    activeTurnId: "r1",
    lastMessagePreview: "Hello",
    updatedAt: `2026-01-0${n}T00:00:00Z`,
  });

/** The office of so many agents, each in the middle of a run. */
async function openOffice(agents: number, answers: Partial<BridgeApi> = {}) {
  const numbers = Array.from({ length: agents }, (_, index) => index + 1);
  const chats = numbers.map(runningChat);
  const opened = await openWindow({
    agentsList: async () => numbers.map(agent),
    gatewayGetStatus: async () => "healthy",
    needsYouList: async () => ({ items: [] }),
    chatListConversations: async () => listOf(chats),
    chatGetInitialState: async (ref) =>
      bootstrap(
        {},
        chats.find(({ id }) => id === ref.id),
      ),
    chatSubscribeConversation: async () => {},
    chatUnsubscribeConversation: async () => {},
    ...answers,
  });
  const goTo = async (path: string) => {
    act(() => opened.history.push(path));
    await act(() => vi.dynamicImportSettled());
    await after(10);
    await after(300);
  };
  await goTo("/office");
  return { ...opened, goTo };
}

async function play(...frames: MobileSequencedFrame[]): Promise<void> {
  act(() => {
    for (const frame of frames) void useChatStore.getState().applyFrame(frame);
  });
  await after(300);
}

const held = () => Object.keys(useChatStore.getState().subscribedConversations).sort();
const onFloor = () => [...document.querySelectorAll<HTMLElement>("[data-activity]")];
const names = () => onFloor().map((one) => one.getAttribute("aria-label"));

function hide(hidden: boolean): void {
  vi.spyOn(document, "hidden", "get").mockReturnValue(hidden);
  fireEvent(document, new Event("visibilitychange"));
}

test("it holds the eight latest runs, and on leaving only what others hold stays open", async () => {
  const { goTo } = await openOffice(9);
  expect(held()).toEqual([2, 3, 4, 5, 6, 7, 8, 9].map((n) => `c${n}`));
  await act(() => useChatStore.getState().openConversation("c2", "needs-you:n"));
  await goTo("/agents");
  expect(held()).toEqual(["c2"]);
});

test("a run's end is shown until it is looked at, and its chat is let go after ten seconds", async () => {
  const { goTo } = await openOffice(1);
  await play(accepted("r1", 1), failed("r1", 2));
  expect(names()).toEqual(["Agent 1, Failed"]);
  await play(accepted("r2", 3));
  expect(names()).toEqual(["Agent 1, Working"]);
  await play(done("r2", 4, "cancelled"));
  expect(names()).toEqual(["Agent 1, Idle"]);
  await play(accepted("r3", 5));
  await play(done("r3", 6));
  // A routine without news.
  await play(accepted("r4", 7), event("r4", 8, { type: "text_delta", text: "No update." }));
  await play(done("r4", 9));
  expect(names()).toEqual(["Agent 1, Finished"]);
  // While an HQ is away its list may lack the latest chats.
  const { conversations } = useChatStore.getState();
  for (const listed of [[], conversations]) {
    act(() => useChatStore.setState({ conversations: listed }));
    await after(200);
  }
  expect(names()).toEqual(["Agent 1, Finished"]);
  await after(8600);
  expect(held()).toEqual(["c1"]);
  await after(1500);
  expect(held()).toEqual([]);

  await goTo("/agents");
  await goTo("/office");
  expect(names()).toEqual(["Agent 1, Finished"]);
  act(() => useChatStore.setState({ selectedKey: c1 }));
  await after(200);
  expect(names()).toEqual(["Agent 1, Idle"]);
});

test("the end of the selected chat's run is forgotten too, once the user was back in it", async () => {
  await openOffice(1);
  act(() => useChatStore.setState({ selectedKey: c1 }));
  await play(accepted("r1", 1), done("r1", 2));
  expect(names()).toEqual(["Agent 1, Finished"]);
  act(() => useChatStore.getState().retainMainChatSurface()());
  await after(200);
  expect(names()).toEqual(["Agent 1, Idle"]);
});

test("a chat that has changed unseen is asked how it ended, until it answers", async () => {
  const [message, reply] = storedRun("r1", 1);
  const messages = [message, { ...reply, status: "failed" } as const];
  const onDay = (day: number) =>
    summary({ lastSeq: 1, revision: day, updatedAt: `2026-01-0${day}T00:00:00Z` });
  let row = onDay(1);
  // From before the HQ's clock was put back.
  const ahead = summary({ id: "c2", agentId: "a2", lastSeq: 1, updatedAt: "2099-01-01T00:00:00Z" });
  const answers = [() => Promise.reject(new Error("Busy."))];
  const ask = vi.fn(async () => answers.pop()?.() ?? bootstrap({ messages }, row));
  const { goTo } = await openOffice(1, {
    chatListConversations: async () => listOf([ahead, row]),
    chatGetConversation: async () => row,
    chatGetInitialState: ask,
  });
  const change = async (day: number, status: ConversationSummary["status"] = "idle") => {
    row = { ...onDay(day), status };
    await act(() =>
      useChatStore.getState().invalidateConversation({ type: "changed", conversation: refOf(c1) }),
    );
    await after(300);
  };
  await change(6);
  expect(names()).toEqual(["Agent 1, Idle"]);
  await after(5000);
  expect(names()).toEqual(["Agent 1, Failed"]);

  act(() => useOfficeStore.getState().forgetOutcome("c1"));
  // A new name is a change too.
  await change(7);
  expect([names(), answers]).toEqual([["Agent 1, Idle"], []]);

  await goTo("/agents");
  await change(8, "running");
  await change(9);
  await goTo("/office");
  expect(names()).toEqual(["Agent 1, Failed"]);
  ask.mockClear();
  await goTo("/agents");
  await goTo("/office");
  expect(names()).toEqual(["Agent 1, Failed"]);
  expect(ask).not.toHaveBeenCalled();

  const quiet = storedRun("r2", 3, "")[1];
  for (const last of [
    { ...reply, status: "cancelled" } as const,
    { ...quiet, content: { type: "assistant", events: [word("No update.")] } } as const,
  ]) {
    row = {
      ...row,
      revision: row.revision + 1,
      updatedAt: `2026-01-1${row.revision - 9}T00:00:00Z`,
    };
    messages.push({ ...last, updatedAt: row.updatedAt });
    await act(() => useChatStore.getState().loadConversations());
    await after(300);
    expect(names()).toEqual(["Agent 1, Idle"]);
  }
});

test("a chat that was selected tells of a run that ended after the user had left it", async () => {
  const [message, reply] = storedRun("r1", 1);
  let messages: (typeof message)[] = [];
  let row = summary();
  const { goTo } = await openOffice(1, {
    chatListConversations: async () => listOf([row]),
    chatGetInitialState: async () => bootstrap({ messages }, row),
  });
  act(() => useChatStore.setState({ selectedKey: c1 }));
  const leave = useChatStore.getState().retainMainChatSurface();
  await after(300);
  act(leave);
  await goTo("/agents");
  await goTo("/office");
  expect(names()).toEqual(["Agent 1, Idle"]);

  await goTo("/agents");
  messages = [message, { ...reply, status: "failed" }];
  row = { ...row, revision: 9, lastSeq: 9, updatedAt: "2026-02-01T00:00:00Z" };
  await act(() => useChatStore.getState().loadConversations());
  act(() => useChatStore.setState({ selectedKey: "c2" }));
  await goTo("/office");
  expect(names()).toEqual(["Agent 1, Failed"]);
});

test("another HQ's office knows nothing of the last one's runs", async () => {
  await openOffice(1);
  await play(accepted("r1", 1), done("r1", 2));
  expect(useOfficeStore.getState().outcomes).toHaveProperty("c1");
  act(resetHqStores);
  expect(useOfficeStore.getState().outcomes).toEqual({});
});

test("a word draws only its speaker, and a hidden page stands still", async () => {
  await openOffice(3);
  await play(accepted("r1", 1));
  drawn.clear();
  await play(event("r1", 2, { type: "text_delta", text: "Hello" }));
  expect(names()[0]).toBe("Agent 1, Replying, Hello");
  expect([...drawn]).toEqual(["a1"]);

  hide(true);
  await play(done("r1", 3));
  expect(names()[0]).toBe("Agent 1, Replying, Hello");
  hide(false);
  await after(200);
  expect(names()[0]).toBe("Agent 1, Finished");
});

test("sprites loop by themselves, and a tick draws only those who walk", async () => {
  const animate = vi.spyOn(Element.prototype, "animate");
  await openOffice(9, { chatListConversations: async () => listOf([runningChat(1)]) });
  const typing = { duration: 800, easing: "steps(8)", iterations: Infinity };
  expect(animate).toHaveBeenCalledWith(expect.anything(), expect.objectContaining(typing));

  const away = () => onFloor().filter(({ dataset }) => dataset.activity !== "at_desk");
  drawn.clear();
  for (let second = 0; second < 600 && away().length === 0; second += 1) await after(1000);
  await after(3000);
  expect(away()).not.toEqual([]);
  expect(away().map(({ dataset }) => dataset.agentId)).toEqual(expect.arrayContaining([...drawn]));

  vi.setSystemTime(Date.now() - 86_400_000);
  const [walker] = away();
  const activity = walker?.dataset.activity;
  for (let second = 0; second < 60 && walker?.dataset.activity === activity; second += 1) {
    await after(1000);
  }
  expect(walker?.dataset.activity, "after the computer's clock was put back").not.toBe(activity);

  hide(true);
  drawn.clear();
  await after(30_000);
  expect([...drawn]).toEqual([]);
});

test("new needs are announced a second apart, those that were there already are not", async () => {
  const need = (n: number) =>
    ({ id: `n${n}`, kind: "limit", agentId: `a${n}`, title: "", createdAt: "" }) as NeedsYouItem;
  const first = Promise.withResolvers<{ items: NeedsYouItem[] }>();
  await openOffice(3, { needsYouList: () => first.promise });
  first.resolve({ items: [need(1)] });
  await after(200);
  const said = () => screen.queryByText(/needs you: /)?.textContent;
  expect(said()).toBeUndefined();
  act(() => useNeedsYouStore.setState({ items: [1, 2, 3].map(need) }));
  await after(200);
  expect(said()).toBe("Agent 2 needs you: limit");
  await after(1000);
  expect(said()).toBe("Agent 3 needs you: limit");
});

test("the chats of an agent whom the list doesn't reach are read for that agent", async () => {
  const own = Promise.withResolvers<ReturnType<typeof listOf>>();
  let asked = 0;
  await openOffice(2, {
    async chatListConversations(_cursor, agentId) {
      if (!agentId) return listOf([runningChat(1)], "more");
      asked += 1;
      if (asked === 1) throw new Error("Busy");
      return own.promise;
    },
  });
  expect(names()).toEqual(["Agent 1, Working", "Agent 2, Unknown"]);
  screen.getByText("Some agents have no loaded chat yet");
  await after(1000);
  own.resolve(listOf([runningChat(2)]));
  await after(1000);
  expect(names()).toEqual(["Agent 1, Working", "Agent 2, Working"]);
  expect(asked).toBe(2);
});

test("no chat is started with a disabled agent, whose page opens", async () => {
  const { history } = await openOffice(1, {
    agentsList: async () => [{ ...agent(1), status: "disabled" }],
    chatListConversations: async () => listOf([]),
  });
  fireEvent.click(onFloor()[0] as HTMLElement);
  await after(10);
  expect(history.location.pathname).toBe("/agents/a1");
});

test("an HQ that hasn't told yet how it is isn't called starting", async () => {
  await openOffice(1, { gatewayGetStatus: () => new Promise(() => {}) });
  expect(screen.getByRole("main").textContent).not.toContain("HQ starting");
});

test("without a list of chats nobody is called offline", async () => {
  const list = Promise.withResolvers<never>();
  await openOffice(1, { chatListConversations: () => list.promise });
  screen.getByRole("status", { name: "Loading office" });
  list.reject(new Error("Busy."));
  await after(300);
  expect(names()).toEqual(["Agent 1, Unknown"]);
  expect(screen.getByRole("main").textContent).not.toContain("HQ unreachable");
});

test("the focus of a deleted agent goes to the heading, and presses no other", async () => {
  await openOffice(3);
  act(() => onFloor()[1]?.focus());
  act(() => useAgentsStore.setState({ agents: [1, 3].map(agent) }));
  await after(300);
  expect(document.activeElement?.textContent).toBe("Office");
});

test("what could not be read is said, until it has been read", async () => {
  let isBusy = true;
  const unlessBusy = <T,>(answer: T) =>
    isBusy ? Promise.reject(new Error("Busy.")) : Promise.resolve(answer);
  await openOffice(0, {
    agentsList: () => unlessBusy([]),
    chatListConversations: () => unlessBusy(listOf([])),
  });
  const main = screen.getByRole("main");
  expect(main.textContent).toBe("OfficeAgents did not load.Try again");

  isBusy = false;
  fireEvent.click(main.querySelector("button") as Element);
  await act(() => useChatStore.getState().loadConversations());
  await after(200);
  expect(main.textContent).toBe("OfficeNo agents yet.Manage agents");
});

test("work that the HQ didn't tell of is asked for again once the HQ is back", async () => {
  let isBusy = true;
  await openOffice(1, {
    chatListConversations: async () => listOf([]),
    autonomyGet: async () => {
      if (isBusy) throw new Error("Busy.");
      return { limitReached: true } as AutonomyStatus;
    },
    goalsList: async () => null,
    routinesList: async () => null,
  });
  expect(names()).toEqual(["Agent 1, Idle"]);
  isBusy = false;
  await act(() => useChatStore.getState().loadConversations());
  await after(300);
  expect(names()).toEqual(["Agent 1, Limit reached"]);
});
