import { expect, it } from "vitest";
import { accepted, bootstrap, event, storedRun } from "../testing/fixtures.ts";
import { projectionFromBootstrap } from "./bootstrap.ts";
import { applyFrames } from "./frames.ts";
import { messagesInOrder } from "./messages.ts";

it("gives stored messages and replies that aren't stored yet, each the same object while it stays", () => {
  const stored = projectionFromBootstrap(bootstrap({ messages: storedRun("r1", 1) }));
  const replied = applyFrames(stored, [accepted("r2", 1), event("r2", 2)]).state;
  const next = applyFrames(replied, [accepted("r3", 3)]).state;

  expect(messagesInOrder(next).map(({ id }) => id)).toEqual([
    "r1-user",
    "r1-reply",
    "r2-reply",
    "r3-reply",
  ]);
  expect(messagesInOrder(next)[2]?.content).toMatchObject({ events: [{ text: "2" }] });
  expect(messagesInOrder(next).slice(0, 3)).toEqual(messagesInOrder(replied));
  expect(messagesInOrder(next)[2]).toBe(messagesInOrder(replied)[2]);
});
