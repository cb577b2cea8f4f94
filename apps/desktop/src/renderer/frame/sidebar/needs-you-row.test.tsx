// @vitest-environment happy-dom
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { NeedsYouItem } from "../../../shared/work.ts";
import { summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { type FakeBridge, installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { NeedsYouRow } from "./needs-you-row.tsx";

afterEach(cleanup);

/** Answers whether the row took the key. */
const pressJ = (more: object = {}) =>
  !fireEvent.keyDown(window, { key: "j", ctrlKey: true, ...more });

const Row = () => (
  <TooltipProvider>
    <NeedsYouRow collapsed={false} />
  </TooltipProvider>
);

function showRow() {
  const router = createRouter({
    routeTree: createRootRoute({ component: Row }),
    history: createMemoryHistory(),
  });
  render(<RouterProvider router={router as never} />);
  useNeedsYouStore.getState().load();
  return router;
}

test.each<[string, (bridge: FakeBridge) => void]>([
  ["a deleted agent", () => useAgentsStore.setState({ agents: [] })],
  ["an email that was sent", ({ emit }) => emit("onGatewayEvent", "accounts:changed", "{}")],
  [
    "a thread that was closed",
    ({ emit }) => emit("onGatewayEvent", "conversation:changed", '{"conversationId":"c1"}'),
  ],
  ["what ended without a word", () => vi.advanceTimersByTime(30_000)],
])("%s needs nobody any more", async (_, settle) => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  let items = [{ id: "question", conversationId: "c1", createdAt: "" } as NeedsYouItem];
  const bridge = installFakeBridge({ needsYouList: async () => ({ items }) });
  useAgentsStore.setState({ agents: [{ id: "ada" } as AgentRecord] });
  showRow();
  await screen.findByRole("button", { name: "Needs you, 1 item" });
  items = [];
  await act(async () => settle(bridge));
  expect(screen.queryByRole("button")).toBeNull();
});

test("what was asked while the window was still hidden is there once it is seen", async () => {
  const isHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  onTestFinished(() => isHidden.mockRestore());
  let items: NeedsYouItem[] = [];
  installFakeBridge({ needsYouList: async () => ({ items }) });
  showRow();
  await act(async () => {});
  items = [{ id: "question", createdAt: "" } as NeedsYouItem];
  useChatStore.setState({ conversations: [summary()], conversationListGeneration: 1 });
  isHidden.mockReturnValue(false);
  fireEvent(document, new Event("visibilitychange"));
  await screen.findByRole("button", { name: "Needs you, 1 item" }, { timeout: 5000 });
});

test("Ctrl+J leads to what waits, and is left to others when nothing does", async () => {
  const items = ["a", "b"].map((id) => ({ id, createdAt: id }) as NeedsYouItem);
  installFakeBridge({ needsYouList: async () => ({ items }) });
  const router = showRow();
  await screen.findByRole("button", { name: "Needs you, 2 items" });

  act(() => useNeedsYouStore.getState().snooze("a", Date.now() + 60_000));
  screen.getByRole("button", { name: "Needs you, 1 item" });
  expect(pressJ({ shiftKey: true })).toBe(false);
  // A Japanese input method turns the word into Hiragana with these keys.
  expect(pressJ({ keyCode: 229 })).toBe(false);
  expect(pressJ()).toBe(true);
  expect(useNeedsYouStore.getState().focusRequest).toBe(true);
  await expect.poll(() => router.state.location.pathname).toBe("/needs-you");

  act(() => useNeedsYouStore.getState().snooze("b", Date.now() + 60_000));
  expect(screen.queryByRole("button")).toBeNull();
  expect(pressJ()).toBe(false);
});
