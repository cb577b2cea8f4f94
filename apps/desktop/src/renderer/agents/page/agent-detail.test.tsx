// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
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

test("whoever has left an agent's page isn't led away when its removal ends", async () => {
  const removal = Promise.withResolvers<void>();
  const juno = { id: "a1", name: "Juno", status: "disabled", config: {}, registeredAt: "1" };
  const { history } = await openWindow({
    agentsList: async () => [juno as AgentRecord],
    agentsRemove: () => removal.promise,
  });
  const goTo = async (path: string) => {
    act(() => history.push(path));
    await act(() => vi.dynamicImportSettled());
    await after(300);
  };
  await goTo("/agents/a1");
  fireEvent.click(screen.getByRole("button", { name: "Remove" }));
  fireEvent.click(screen.getAllByRole("button", { name: "Remove" }).at(-1) as Element);
  await after(10);
  await goTo("/needs-you");
  removal.resolve();
  await after(300);
  expect(history.location.pathname).toBe("/needs-you");
});
