// @vitest-environment happy-dom
import { expect, it } from "vitest";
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

it("always leaves the sidebar a width to take", () => {
  for (const windowWidth of [0, 800, 4000]) {
    const maximum = sidebarMaxWidth(windowWidth);
    expect(clampSidebarWidth(0, maximum)).toBe(SIDEBAR_MIN_WIDTH);
    expect(clampSidebarWidth(9999, maximum)).toBe(maximum);
  }
});
