// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { StepElapsed } from "./step-elapsed.tsx";

// The clock starts at 0, as startedAt does, so the seconds passed are the time shown.
beforeEach(() => void vi.useFakeTimers({ now: 0 }));
// Unmounts while the fake timers are still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const FAILED = "The step did not stop. Try again, or stop the run.";
const pass = (seconds: number) => act(() => vi.advanceTimersByTime(seconds * 1000));

test("a step that runs long tells its time, can be stopped, and says when it didn't stop", () => {
  const onStop = vi.fn(() => true);
  const { container, getByRole } = render(<StepElapsed startedAt={0} onStop={onStop} />);
  pass(2);
  expect(container.textContent).toBe("");
  pass(1);
  expect(container.textContent).toBe("3s");
  // 3 + 62 = 65 seconds, which is past the 30 after which the button appears.
  pass(62);
  expect(container.textContent).toBe("1m 05sStop step");

  fireEvent.click(getByRole("button"));
  expect(container.textContent).toBe("1m 05sStopping…");
  pass(9);
  expect(container.textContent).toBe("1m 14sStopping…");
  // The stop was sent at 65 seconds; at 74 the wait of 10 still runs, at 75 it is over.
  pass(1);
  expect(container.textContent).toBe(`${FAILED}1m 15sStop step`);

  // False means that no stop was sent, so the message shows without a wait.
  onStop.mockReturnValue(false);
  fireEvent.click(getByRole("button"));
  expect(container.textContent).toBe(`${FAILED}1m 15sStop step`);
});
