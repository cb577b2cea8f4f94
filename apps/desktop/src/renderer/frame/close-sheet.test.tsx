// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeBridge, installFakeBridge } from "../testing/fake-bridge.ts";
import { CloseSheet } from "./close-sheet.tsx";

let bridge: FakeBridge;
/**
 * Set once `appQuitWithHq` has been called. It settles that call while the page is still there, as
 * when the quit was refused.
 */
let endQuit: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  bridge = installFakeBridge({
    appSetCloseSheetSeen: async () => {},
    appHideToTray: async () => {},
    appQuitWithHq: () => new Promise((resolve) => (endQuit = resolve)),
  });
  render(<CloseSheet />);
  // The deadline lies a second ahead of the faked clock, so the request is still in time and each
  // test begins with an open sheet that offers to hide the window.
  act(() => bridge.emit("onCloseRequested", Date.now() + 1000, "hide"));
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const isOpen = () => screen.queryByRole("dialog") !== null;
const press = (name: string) => act(() => screen.getByText(name).click());
const pressEscape = () => act(() => void fireEvent.keyDown(document, { key: "Escape" }));
const after = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

test("the window fades away, then goes to the tray", async () => {
  press("Do not show this again");
  press("Close the window, keep the HQ running");
  // Short of the 650 ms of the fade: the class is set, but nothing has asked the window to hide
  // yet.
  await after(600);
  expect(document.documentElement.className).toBe("window-leaving");
  expect(bridge.calls).toEqual([["appCloseAck"], ["appSetCloseSheetSeen", true]]);
  // 600 + 50 = 650 ms, so the timer fires; once the hiding is answered, the sheet closes and the
  // cleanup takes the class away.
  await after(50);
  expect(bridge.calls.at(-1)).toEqual(["appHideToTray"]);
  expect(document.documentElement.className).toBe("");
  expect(isOpen()).toBe(false);
});

test("without a tray a quit says that the HQ works on", async () => {
  pressEscape();
  // Escape closed the sheet from the set-up of the test, so this request opens it anew, with the
  // other way to leave.
  act(() => bridge.emit("onCloseRequested", Date.now() + 1000, "quit"));
  expect(screen.queryByText(/menu bar/)).toBeNull();
  press("Quit, keep the HQ running");
  await after(650);
  expect(bridge.calls.at(-1)).toEqual(["appQuit"]);
});

test("Escape keeps the window", () => {
  pressEscape();
  expect(isOpen()).toBe(false);
  expect(bridge.calls).toEqual([["appCloseAck"]]);
});

test("a quit can't be left, and its refusal closes the sheet", async () => {
  press("Quit and stop HQ…");
  act(() => bridge.emit("onHqStopping"));
  expect(screen.getByRole("status").textContent).toBe("Stopping the HQ…");
  pressEscape();
  expect(isOpen()).toBe(true);
  endQuit();
  // No time has to pass here; it only lets the promises of the quit run to their end.
  await after(0);
  expect(isOpen()).toBe(false);
  expect(bridge.calls.at(-1)).toEqual(["appQuitWithHq", { remember: false }]);
});

test("a quit from the tray or the menu says why the window is still there", () => {
  pressEscape();
  // Nobody pressed a button in the sheet: the event alone opens it from "closed".
  act(() => bridge.emit("onHqStopping"));
  expect(screen.getByRole("dialog", { name: "Stopping the HQ…" })).toBeTruthy();
});
