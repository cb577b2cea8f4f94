// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { NeedsYouItem } from "../../shared/work.ts";
import { createThreadStore } from "../chat-state/thread-store.ts";
import { useNeedsYouStore, visibleNeedsYou } from "../hq-state/needs-you-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { clampSidebarWidth, SIDEBAR_MIN_WIDTH, sidebarMaxWidth } from "./ui-store.ts";
import { useUndoToastStore } from "./undo-toast-store.ts";

it("removes a toast only by its own timer or button", () => {
  const { show, dismiss } = useUndoToastStore.getState();
  const shown = () => useUndoToastStore.getState().toast;
  show("First");
  const first = shown()?.id;
  show("Second");
  dismiss(first);
  expect(shown()).toMatchObject({ message: "Second", onUndo: null });
  dismiss();
  expect(shown()).toBeNull();
});

it("keeps the last good list of what waits for the user", async () => {
  const item = (id: string, createdAt: string) => ({ id, createdAt }) as NeedsYouItem;
  const { load } = useNeedsYouStore.getState();
  installFakeBridge({ needsYouList: async () => ({ items: [item("b", "2"), item("a", "1")] }) });
  await load();
  installFakeBridge({ needsYouList: () => Promise.reject(new Error("HQ not running")) });
  await load();
  const { items, snooze } = useNeedsYouStore.getState();
  expect(useNeedsYouStore.getState()).toMatchObject({ available: true, error: "HQ not running" });
  expect(items.map(({ id }) => id)).toEqual(["a", "b"]);

  snooze("a", 100);
  const { snoozedUntil } = useNeedsYouStore.getState();
  expect(visibleNeedsYou(items, snoozedUntil, 99).map(({ id }) => id)).toEqual(["b"]);
  expect(visibleNeedsYou(items, snoozedUntil, 100)).toHaveLength(2);
});

it("always leaves the sidebar a width to take", () => {
  for (const windowWidth of [0, 800, 4000]) {
    const maximum = sidebarMaxWidth(windowWidth);
    expect(clampSidebarWidth(0, maximum)).toBe(SIDEBAR_MIN_WIDTH);
    expect(clampSidebarWidth(9999, maximum)).toBe(maximum);
  }
});

it("gives the focus back to what opened a panel, if it is still there", () => {
  document.body.innerHTML = "<button>Open</button><input>";
  const [button, input] = document.querySelectorAll<HTMLElement>("button, input");
  const { openPanel, closePanel } = createThreadStore().getState();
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
