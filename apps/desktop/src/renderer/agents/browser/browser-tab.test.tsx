// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { BrowserTab } from "./browser-tab.tsx";

// Testing Library cleans up by itself only where afterEach is a global, and here it is imported.
afterEach(cleanup);

test("a browser that the agent opens shows as in use once its chat tells of the run", async () => {
  const profile = { name: "default", lastUsedAt: "2026-01-05T08:00:00Z", sizeBytes: 1 };
  let inUse = false;
  installFakeBridge({ browserProfilesList: async () => [{ ...profile, inUse }] });
  const chat = summary();
  render(<BrowserTab agentId={chat.agentId} />);
  await screen.findByText("default");
  // The bridge reads this variable on each call, so the badge can appear only if the tab asks for
  // the list again. The new chat below is what makes it ask.
  inUse = true;
  act(() => useChatStore.setState({ conversations: [chat] }));
  await screen.findByText("In use");
});

test("a first read that failed mends itself", async () => {
  // The clock still moves with real time, since findByText waits on timers that would otherwise
  // stand still.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // Only the first read fails. Any later one answers with an empty list.
  const list = vi.fn(async () => []).mockRejectedValueOnce(new Error("HQ is not reachable."));
  installFakeBridge({ browserProfilesList: list });
  render(<BrowserTab agentId="a3" />);
  await screen.findByText("HQ is not reachable.");
  // Nobody presses a retry button here: the passing of ten seconds alone must bring the second
  // read.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  screen.getByText(/^This agent has no saved/);
});

test("why a profile could not be deleted stays said while its agent works on", async () => {
  const list = async () => [
    { name: "news", inUse: false, lastUsedAt: "2026-01-05T08:00:00Z", sizeBytes: 1 },
  ];
  installFakeBridge({
    browserProfilesList: list,
    browserProfilesDelete: () => Promise.reject(new Error("The profile is in use.")),
  });
  const chat = summary();
  render(<BrowserTab agentId={chat.agentId} />);
  fireEvent.click(await screen.findByRole("button", { name: 'Delete profile "news"' }));
  fireEvent.click(screen.getByRole("button", { name: "Delete" }));
  await screen.findByText("The profile is in use.");
  // A newer time makes this a change of the same agent's chat, so the tab refreshes. That
  // successful read must not wipe out the refusal.
  const later = { ...chat, updatedAt: "2026-01-05T09:00:00Z" };
  await act(async () => useChatStore.setState({ conversations: [later] }));
  expect(screen.queryByText("The profile is in use.")).not.toBeNull();
});

test("the last profile's row leaves the keyboard in its place", async () => {
  const profile = { name: "news", inUse: false, lastUsedAt: "2026-01-05T08:00:00Z", sizeBytes: 1 };
  let profiles = [profile];
  installFakeBridge({
    browserProfilesList: async () => profiles,
    browserProfilesDelete: async () => {
      profiles = [];
    },
  });
  render(<BrowserTab agentId="a2" />);
  const row = await screen.findByRole("button", { name: 'Delete profile "news"' });
  // A click fired by the test does not move the focus as a real one does, so the button is focused
  // by hand first.
  row.focus();
  fireEvent.click(row);
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Delete" })));
  // The focused button is gone with its row, and the focus would fall back to the page's body
  // without a new place.
  expect(document.activeElement).toBe(screen.getByText(/^This agent has no saved/));
});
