/*
 * Checks the list that selectedMessages gives for the selected conversation: its order, its
 * content and which objects stay identical while frames arrive.
 */
import { expect, it } from "vitest";
import { projectionFromBootstrap } from "./projection/bootstrap.ts";
import { applyFrames } from "./projection/frames.ts";
import { selectedMessages } from "./selected-messages.ts";
import { accepted, bootstrap, c1, event, storedRun } from "./testing/fixtures.ts";

it("gives stored messages and replies that aren't stored yet, each the same object while it stays", () => {
  const stored = projectionFromBootstrap(bootstrap({ messages: storedRun("r1", 1) }));
  const replied = applyFrames(stored, [accepted("r2", 1), event("r2", 2)]).state;
  const next = applyFrames(replied, [accepted("r3", 3)]).state;
  const messagesOf = (projection: typeof stored) =>
    selectedMessages({ selectedConversationRef: c1, projections: { "gateway:c1": projection } });

  expect(messagesOf(next).map(({ id }) => id)).toEqual([
    "r1-user",
    "r1-reply",
    "r2-reply",
    "r3-reply",
  ]);
  expect(messagesOf(next)[2]?.content).toMatchObject({ events: [{ text: "2" }] });
  expect(messagesOf(next).slice(0, 3)).toEqual(messagesOf(replied));
  // The comparison above is by value only; this one fails if the r2 reply is copied when r3
  // begins.
  expect(messagesOf(next)[2]).toBe(messagesOf(replied)[2]);
  // No selection and a selection without a projection must give the very same object, since `toBe`
  // would fail on two separately made empty lists.
  expect(selectedMessages({ selectedConversationRef: null, projections: {} })).toBe(
    selectedMessages({ selectedConversationRef: c1, projections: {} }),
  );
});
