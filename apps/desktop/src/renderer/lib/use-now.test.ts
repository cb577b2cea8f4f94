// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useNow } from "./use-now.ts";

test("two clocks that began at different moments tell the same second", () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const first = renderHook(() => useNow()).result;
  vi.advanceTimersByTime(700);
  const second = renderHook(() => useNow()).result;
  for (const moment of [400, 300, 500, 900]) {
    act(() => vi.advanceTimersByTime(moment));
    expect(second.current).toBe(first.current);
  }
});
