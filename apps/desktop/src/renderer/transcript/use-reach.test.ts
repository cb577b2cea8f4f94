// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { projectionFromBootstrap } from "../chat-state/projection/bootstrap.ts";
import { applyFrames } from "../chat-state/projection/frames.ts";
import {
  bootstrap,
  delivered,
  event,
  pendingInput,
  storedRun,
  word,
} from "../chat-state/testing/fixtures.ts";
import { useReach } from "./use-reach.ts";

test("what is in reach stays when a delivered follow-up at its start comes back as a message", () => {
  const container = { current: null };
  const { result, rerender } = renderHook((projection) => useReach(projection, container)[0], {
    initialProps: applyFrames(
      projectionFromBootstrap(bootstrap({ messages: storedRun("first", 0) })),
      [
        delivered(1, pendingInput("next"), "next"),
        { ...event("next", 2, word("a".repeat(5700))), segmentTurnId: "next-next" },
      ],
    ).state,
  });
  expect(result.current).toBe(2);

  const messages = ["first", "next", "last"].flatMap((run, index) =>
    storedRun(run, 2 * index, "a".repeat(5700)),
  );
  rerender(projectionFromBootstrap(bootstrap({ messages })));
  expect(result.current).toBe(2);
});

test("who selects all gets the whole conversation", () => {
  const container = { current: document.createElement("div") };
  const messages = ["first", "next"].flatMap((run, at) => storedRun(run, 2 * at, "a".repeat(5700)));
  const projection = projectionFromBootstrap(bootstrap({ messages }));
  const { result } = renderHook(() => useReach(projection, container)[0]);
  expect(result.current).toBeGreaterThan(0);
  const press = { key: "a", code: "KeyA", ctrlKey: true };
  act(() => void container.current.dispatchEvent(new KeyboardEvent("keydown", press)));
  expect(result.current).toBe(0);
});
