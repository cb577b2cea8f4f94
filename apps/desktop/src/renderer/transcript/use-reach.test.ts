// @vitest-environment happy-dom
import { act, render, renderHook } from "@testing-library/react";
import { createElement } from "react";
import { expect, test } from "vitest";
import { projectionFromBootstrap } from "../chat-state/projection/bootstrap.ts";
import { applyFrames } from "../chat-state/projection/frames.ts";
import type { ConversationProjection } from "../chat-state/projection/model.ts";
import {
  bootstrap,
  delivered,
  event,
  pendingInput,
  storedRun,
} from "../chat-state/testing/fixtures.ts";
import { useReach } from "./use-reach.ts";

test("what is in reach stays when a delivered follow-up at its start comes back as a message", () => {
  const container = { current: null };
  const { result, rerender } = renderHook((projection) => useReach(projection, container)[0], {
    initialProps: applyFrames(
      projectionFromBootstrap(bootstrap({ messages: storedRun("first", 0) })),
      ["next", "then", "last"].flatMap((run, at) => [
        delivered(2 * at + 1, pendingInput(run), run),
        { ...event(run, 2 * at + 2), segmentTurnId: `${run}-${run}` },
      ]),
    ).state,
  });
  expect(result.current).toBe(2);

  const runs = ["first", "next", "then", "last", "newest"];
  const messages = runs.flatMap((run, at) => storedRun(run, 2 * at));
  rerender(projectionFromBootstrap(bootstrap({ messages })));
  expect(result.current).toBe(2);
});

test("what doesn't fill the window brings what is above it along, hundreds of entries too", () => {
  const messages = Array.from({ length: 400 }, (_, at) => storedRun(`${at}`, 2 * at)).flat();
  // None of them has a height here.
  const { container } = render(
    createElement(Start, projectionFromBootstrap(bootstrap({ messages }))),
  );
  expect(container.textContent).toBe("0");
});

function Start(projection: ConversationProjection) {
  const [start, ref] = useReach(projection, { current: null });
  return createElement("div", null, createElement("div", { ref }), start);
}

test("who selects all gets the whole conversation", () => {
  const container = { current: document.createElement("div") };
  const messages = ["a", "b", "c", "d"].flatMap((run, at) => storedRun(run, 2 * at));
  const projection = projectionFromBootstrap(bootstrap({ messages }));
  const { result } = renderHook(() => useReach(projection, container)[0]);
  expect(result.current).toBeGreaterThan(0);
  const press = { key: "a", code: "KeyA", ctrlKey: true };
  act(() => void container.current.dispatchEvent(new KeyboardEvent("keydown", press)));
  expect(result.current).toBe(0);
});

test("a chat that goes on for weeks stays in place only as far as its reader looks back", () => {
  const container = { current: document.createElement("div") };
  const runs = Array.from({ length: 200 }, (_, at) => storedRun(`${at}`, 2 * at));
  const after = (count: number) =>
    projectionFromBootstrap(bootstrap({ messages: runs.slice(0, count).flat() }));
  const { result, rerender } = renderHook((projection) => useReach(projection, container)[0], {
    initialProps: after(1),
  });
  const inPlace = (count: number) => {
    rerender(after(count));
    return 2 * count - result.current;
  };
  expect(inPlace(50)).toBe(100);
  container.current.scrollTop = -1000;
  expect(inPlace(60)).toBe(120);
  container.current.scrollTop = 0;
  expect(inPlace(61)).toBe(50);
  for (let count = 62; count <= 200; count += 1) expect(inPlace(count)).toBeLessThanOrEqual(100);
});
