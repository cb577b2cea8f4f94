// @vitest-environment happy-dom
import { act, cleanup, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CREWLET_KINDS, DEFAULT_CREWLET, parseCompanionSelection } from "./crewlets.ts";
import { PetThumbnail } from "./pet-thumbnail.tsx";
import { PET_REGISTRY } from "./registry.generated.ts";

/**
 * Stands in for the media query's result. It is one object for all tests, so a change made to it
 * is seen by whoever already holds it.
 */
const setting = Object.assign(new EventTarget(), { matches: false });
/**
 * The new value is set before the event goes out, since a listener may read `matches` at once.
 */
const askForReducedMotion = (matches: boolean) =>
  act(() => void Object.assign(setting, { matches }).dispatchEvent(new Event("change")));
const wait = (milliseconds: number) => act(() => void vi.advanceTimersByTime(milliseconds));
const shown = () => document.querySelector("img")?.getAttribute("src");
const rower = PET_REGISTRY.rower.moods.idle.frames;

beforeEach(() => {
  // A test may have left this on true.
  setting.matches = false;
  vi.stubGlobal("matchMedia", () => setting);
  vi.useFakeTimers();
});
afterEach(() => {
  // Unmounting comes first, while the fake timers that the components started can still be
  // cleared.
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a pet loops five frames a second, and another one begins at its first", () => {
  const { rerender, unmount } = render(<PetThumbnail kind="rower" />);
  // At five frames a second a step takes 200 ms, so this stops 1 ms short of the first.
  wait(199);
  expect(shown()).toBe(rower[0]);
  // This completes the first step and adds one full round and one more step, which lands on index
  // 2.
  wait(1 + 200 * (rower.length + 1));
  expect(shown()).toBe(rower[2]);

  rerender(<PetThumbnail kind="baker" />);
  expect(shown()).toBe(PET_REGISTRY.baker.moods.idle.frames[0]);
  // Coming back must not resume at the frame where the rower was left.
  rerender(<PetThumbnail kind="rower" />);
  expect(shown()).toBe(rower[0]);
  unmount();
  expect(vi.getTimerCount()).toBe(0);
});

test("with reduced motion a pet stands at its first frame, without a timer", () => {
  render(<PetThumbnail kind="rower" />);
  // Two steps take the pet away from its first frame, so the check below shows a real return to
  // it.
  wait(400);
  askForReducedMotion(true);
  expect([shown(), vi.getTimerCount()]).toEqual([rower[0], 0]);
  askForReducedMotion(false);
  // The loop starts afresh when motion is allowed again, so one step leads to index 1.
  wait(200);
  expect(shown()).toBe(rower[1]);
});

test("whatever arrives as a selection becomes a crewlet", () => {
  expect(CREWLET_KINDS.map(parseCompanionSelection)).toEqual(CREWLET_KINDS);
  // Among these are names that objects inherit, a member instead of a crewlet, a label instead of
  // its key, and an array that would turn into a valid key.
  for (const value of ["constructor", "__proto__", "baker", "Gym", ["gym"], 3, null, undefined]) {
    expect(parseCompanionSelection(value)).toBe(DEFAULT_CREWLET);
  }
});

test("a pet is named after its kind", () => {
  // The cases cover a plain kind, a word in capitals beside a normal one, a word with a digit, and
  // a kind that is all capitals.
  const kinds = ["bubble-tea-maker", "it-support", "k9-handler", "swat"] as const;
  expect(kinds.map((kind) => PET_REGISTRY[kind].name)).toEqual([
    "Bubble Tea Maker",
    "IT Support",
    "K9 Handler",
    "SWAT",
  ]);
});
