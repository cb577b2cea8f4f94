// @vitest-environment happy-dom
import { act, cleanup, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Drafts } from "../../shared/settings.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { forgetDrafts, openDrafts, useDraft } from "./drafts.ts";

/**
 * What the fake bridge has been told to store, as the disk would hold it.
 */
let kept: Drafts;
/**
 * The merge in draftsWrite never removes a key, so a draft that is over has to arrive as null to
 * leave this list.
 */
const written = () => Object.values(kept).filter((draft) => draft !== null);

// Only the stored side starts afresh. The drafts module keeps its memory between tests, which is
// why each test opens an HQ name of its own.
beforeEach(() => {
  kept = {};
  installFakeBridge({
    draftsWrite: (changes) => {
      kept = { ...kept, ...changes };
    },
  });
});
afterEach(cleanup);

/**
 * Hands in no stored drafts, so a text that is found again after reopening can't have come from
 * this argument.
 */
const openHq = (hq: string) => openDrafts(Promise.resolve({ hq, drafts: {} }));

/**
 * The saved text is a prop, so rerender can play a save made elsewhere. Owner and field name stay
 * the same, so a second call meets the first one's draft.
 */
const field = (saved = "saved", owner: Parameters<typeof useDraft>[0] = "agent:a1") =>
  renderHook(({ saved }) => useDraft(owner, "prompt", saved), { initialProps: { saved } });

test("a text outlives its field and a change of HQ, and no other HQ gets it", async () => {
  await openHq("one");
  const first = field();
  act(() => first.result.current.write("typed"));
  first.unmount();
  await openHq("two");
  expect(field().result.current).toMatchObject({ value: "saved", isEdited: false });
  await openHq("one");
  expect(field().result.current).toMatchObject({ value: "typed", isEdited: true });
});

test("what is saved elsewhere leaves a draft alone until both are the same", async () => {
  await openHq("elsewhere");
  const { result, rerender } = field();
  act(() => result.current.write("typed"));
  rerender({ saved: "changed" });
  expect(result.current.value).toBe("typed");
  // Saved text and draft are now equal, which ends the draft. Otherwise the next saved text would
  // stay hidden behind "typed".
  rerender({ saved: "typed" });
  rerender({ saved: "changed again" });
  expect(result.current).toMatchObject({ value: "changed again", isEdited: false });
});

test("a save lets go of what was saved, not of what was typed meanwhile", async () => {
  await openHq("save");
  const { result } = field("");
  act(() => result.current.write("one"));
  // Keeps the hook's result as it was at "one", the way a running save would hold it.
  const sent = result.current;
  act(() => result.current.write("one, two"));
  // The draft has moved on to "one, two", so the older result may not clear it.
  act(() => expect(sent.letGo()).toBe(false));
  expect(result.current.value).toBe("one, two");
  act(() => expect(result.current.letGo()).toBe(true));
  expect(result.current.value).toBe("");
});

test("each key outlives a page that ends right after it, and nothing of what is over", async () => {
  await openHq("end");
  const { result } = field("");
  for (const text of ["a", "ab", "abc"]) {
    act(() => result.current.write(text));
    // Checked right after each key with no waiting, so a write put off by a timer would fail here.
    expect(written()).toContain(text);
  }
  // Back at the saved text, there is nothing left to keep.
  act(() => result.current.write(""));
  expect(written()).toEqual([]);
});

test("a text goes with what it belongs to", async () => {
  await openHq("owner");
  // This kept hides the outer variable; the bridge goes on writing to the outer one.
  const [gone, kept] = [field("", "conversation:c1"), field("", "conversation:c2")];
  for (const { result } of [gone, kept]) act(() => result.current.write("typed"));
  act(() => forgetDrafts((owner) => owner === "conversation:c1"));
  expect([gone.result.current.value, kept.result.current.value]).toEqual(["", "typed"]);
});

test("of a form only what was changed is kept, and nothing in an older version's shape", async () => {
  await openHq("form");
  const routine = (saved: object) =>
    renderHook(() => useDraft<object>("hq", "routine", saved)).result.current;
  const saved = { title: "Brief", days: [1], at: "08:00" };
  const { write } = routine(saved);
  act(() => write({ ...saved, at: "09:00" }));
  // Only the time was changed, so the title comes from the newer saved form and the time from the
  // draft.
  expect(routine({ ...saved, title: "News" }).value).toEqual({
    title: "News",
    days: [1],
    at: "09:00",
  });
  // The saved time is a number now while the draft holds a string, so the draft is ignored.
  expect(routine({ ...saved, at: 8 })).toMatchObject({ value: { at: 8 }, isEdited: false });
});

test("a change is laid over what others have written since it was begun, also after a restart", async () => {
  await openHq("over");
  const first = field("one\ntwo");
  act(() => first.result.current.write("One\ntwo"));
  act(() => first.result.current.write("ONE\ntwo"));
  first.unmount();
  const { result } = field("one\ntwo\nthree");
  // The first line comes from the draft and the third from the others. This needs the text the
  // change was begun on, which must have outlived the unmounted field.
  expect(result.current.over("one\ntwo\nthree")).toBe("ONE\ntwo\nthree");
  act(() => expect(result.current.letGo()).toBe(true));
  expect(written()).toEqual([]);
});

test("what was typed during a save doesn't take the saved text for another's", async () => {
  await openHq("own save");
  const { result, rerender } = field("one");
  act(() => result.current.write("one, two"));
  const sent = result.current;
  act(() => result.current.write("one, two, three"));
  // Though the draft stays, "one, two" now counts as its starting point.
  act(() => expect(sent.letGo()).toBe(false));
  rerender({ saved: "one, two" });
  expect(result.current.over("one, two")).toBe("one, two, three");
  // This text differs from that starting point in the same place as the draft, so neither may
  // silently win.
  expect(() => result.current.over("another's")).toThrow("has changed since");
});
