// @vitest-environment happy-dom
import type { RouterHistory } from "@tanstack/react-router";
import { act, cleanup, fireEvent, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ChannelRecord } from "../../../shared/integrations.ts";
import { answerLost } from "../../testing/fake-bridge.ts";
import { after, openWindow } from "../../testing/open-window.tsx";
// The router loads the page when it is first opened, which faked time doesn't wait for.
import "./agent-detail.tsx";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function goTo(history: RouterHistory, path: string): Promise<void> {
  act(() => history.push(path));
  await act(() => vi.dynamicImportSettled());
  await after(300);
}

const juno = { id: "a1", name: "Juno", config: {}, registeredAt: "1" };

test("a new name can be typed or given up while the agent is being disabled", async () => {
  const { history } = await openWindow({
    agentsList: async () => [{ ...juno, status: "active" } as AgentRecord],
    agentsDisable: () => new Promise(() => {}),
  });
  await goTo(history, "/agents/a1");
  fireEvent.click(screen.getByRole("button", { name: "Disable" }));
  const heading = within(screen.getByRole("heading", { level: 1 }));
  fireEvent.click(heading.getByRole("button", { name: "Juno" }));
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Agent name" });
  expect(field.readOnly).toBe(false);
  fireEvent.keyDown(field, { key: "Escape" });
  expect(screen.queryByRole("textbox", { name: "Agent name" })).toBeNull();
});

test("whoever has left an agent's page isn't led away when its removal ends", async () => {
  const removal = Promise.withResolvers<void>();
  const { history } = await openWindow({
    agentsList: async () => [{ ...juno, status: "disabled" } as AgentRecord],
    agentsRemove: () => removal.promise,
  });
  await goTo(history, "/agents/a1");
  fireEvent.click(screen.getByRole("button", { name: "Remove" }));
  fireEvent.click(screen.getAllByRole("button", { name: "Remove" }).at(-1) as Element);
  await after(10);
  await goTo(history, "/needs-you");
  removal.resolve();
  await after(300);
  expect(history.location.pathname).toBe("/needs-you");
});

test("a removal that is known only later leads to the list too, instead of telling of another's", async () => {
  const list = vi.fn(async () => [{ ...juno, status: "disabled" } as AgentRecord]);
  const { history } = await openWindow({
    agentsList: list,
    agentsRemove: () => Promise.reject(answerLost()),
  });
  await goTo(history, "/agents/a1");
  list.mockRejectedValue(new Error("HQ is not reachable."));
  fireEvent.click(screen.getByRole("button", { name: "Remove" }));
  fireEvent.click(screen.getAllByRole("button", { name: "Remove" }).at(-1) as Element);
  await after(6000);
  expect(screen.getByRole("dialog").textContent).toContain(
    "We are checking whether this was done.",
  );
  list.mockResolvedValue([]);
  await after(20_000);
  expect(history.location.pathname).toBe("/agents");
});

test("a messaging app that another device leads to the agent appears on its page", async () => {
  const channels: ChannelRecord[] = [];
  const { history } = await openWindow({
    agentsList: async () => [{ ...juno, status: "active" } as AgentRecord],
    channelsList: async () => [...channels],
  });
  await goTo(history, "/agents/a1");
  screen.getByText("No channels connected");
  const routing = [{ agentId: "a1", condition: { type: "default" }, allowList: [], denyList: [] }];
  channels.push({ name: "Front desk", adapter: "telegram", routing } as unknown as ChannelRecord);
  await after(10_000);
  screen.getByText("Front desk");
});
