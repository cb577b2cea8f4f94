// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { ignoreStrayPresses } from "../../hands/stray-presses.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { dates, openChat, plans, show } from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";

ignoreStrayPresses(window);
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function click(name: string): Promise<void> {
  fireEvent.click(screen.getByRole("button", { name }));
  await after(20);
}

test("the sub-agent panel tells an unread list from an empty one, and follows its agent's news", async () => {
  const subagentsList = vi.fn<BridgeApi["subagentsList"]>().mockRejectedValue(new Error("Broken."));
  const chat = await openChat({ subagentsList });
  await click("Toggle sub-agent panel");
  expect(screen.queryByText(/^No sub-agents/)).toBeNull();
  subagentsList.mockResolvedValue([]);
  await click("Try again");
  expect(screen.getByText(/^No sub-agents/)).toBeTruthy();

  const task = { type: "explorer", name: "", description: "", toolCallCount: 1, startedAt: "" };
  const usage = { inputTokens: 2_000_000, outputTokens: 500_000 };
  subagentsList.mockResolvedValue([{ ...task, id: "s1", status: "running", oneShot: true, usage }]);
  const tell = async (data: string) => {
    act(() => chat.emit("onGatewayEvent", "swarm:run-changed", data));
    await after(20);
  };
  await tell("no JSON");
  await tell('{"agentId":"another"}');
  expect(screen.queryByText("explorer")).toBeNull();
  await tell('{"agentId":"a1"}');
  expect(screen.getByText("2.5M tokens")).toBeTruthy();
  expect(screen.getByRole("button", { name: "Resume" })).toHaveProperty("disabled", true);
  // The HQ would refuse the second click, as what it is to stop has ended.
  for (const detail of [1, 2]) {
    fireEvent.pointerDown(screen.getByText("Stop"));
    fireEvent.click(screen.getByText("Stop"), { detail });
  }
  expect(chat.calls.filter(([name]) => name === "subagentStop")).toHaveLength(1);
});

test("where the sub-agents lie over the chat, the next chat is free of them", async () => {
  const isOpen = () => screen.queryByRole("complementary", { name: "Sub-agents" }) !== null;
  const matchMedia = vi.spyOn(window, "matchMedia");
  const narrow = (matches: boolean) =>
    matchMedia.mockReturnValue(Object.assign(new EventTarget(), { matches }) as MediaQueryList);
  narrow(false);
  await openChat({ subagentsList: async () => [] });
  await click("Toggle sub-agent panel");
  await show(dates);
  expect(isOpen()).toBe(true);
  narrow(true);
  await show(plans);
  expect(isOpen()).toBe(false);
  matchMedia.mockRestore();
});

test("a thread that can't be read isn't one that is gone, and its panel is left with the chat", async () => {
  const threadGet = vi.fn<BridgeApi["threadGet"]>().mockRejectedValueOnce(new Error("Broken."));
  await openChat({ threadGet: threadGet.mockResolvedValue(null) });
  act(() => useThreadStore.getState().openPanel("t1"));
  await after(20);
  expect(screen.getByText("Broken.")).toBeTruthy();
  await click("Try again");
  expect(screen.getByText("This thread is not on this HQ any more.")).toBeTruthy();
  await show(dates);
  expect(screen.queryByRole("complementary", { name: /^Thread/ })).toBeNull();
});

test("whoever has left a thread is told that it could not be paused", async () => {
  const acting = Promise.withResolvers<never>();
  const thread = { id: "t1", state: "open", participants: [] };
  await openChat({
    threadGet: async () => ({ thread, messages: [] }) as never,
    threadAction: () => acting.promise,
  });
  act(() => useThreadStore.getState().openPanel("t1"));
  await after(20);
  await click("Pause thread");
  await click("Close thread panel");
  acting.reject(new Error("Busy."));
  await after(20);
  const { toast } = useUndoToastStore.getState();
  expect(toast?.message).toBe("The thread could not be paused: Busy.");
});

test("a panel gives the focus back to what opened it, if that is still there", () => {
  document.body.innerHTML = "<button>Open</button><input>";
  const [button, input] = document.querySelectorAll<HTMLElement>("button, input");
  const { openPanel, closePanel } = useThreadStore.getState();
  button?.focus();
  openPanel("t1");
  input?.focus();
  closePanel();
  expect(document.activeElement).toBe(button);

  openPanel("t1");
  button?.remove();
  input?.focus();
  closePanel();
  expect(document.activeElement).toBe(input);
});
