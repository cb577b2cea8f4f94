// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { HQ_UNREACHABLE } from "../../shared/hq-away.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { useWrite } from "../asking/use-write.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { FailureLine } from "./failure-line.tsx";
import { FailureNotice } from "./failure-notice.tsx";
import { TextField } from "./field.tsx";

let health: GatewayConnectionStatus["health"];

beforeEach(() => {
  vi.useFakeTimers();
  health = "unhealthy";
  installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode: "local" },
      hasRemoteSecrets: false,
      health,
    }),
  });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const later = () => act(() => vi.advanceTimersByTimeAsync(10_000));

test("wherever a failure is told, it goes once the HQ is back that it says is away", async () => {
  const forget = vi.fn();
  const told = (reason: string | null) => (
    <>
      <FailureLine>{reason}</FailureLine>
      <FailureNotice>Could not save. {reason && <b>{reason}</b>}</FailureNotice>
      <TextField label="Key" error={reason} />
      <FailureNotice forget={forget}>{reason}</FailureNotice>
      <FailureLine>{reason && "Enter a name."}</FailureLine>
    </>
  );
  const { rerender } = render(told(HQ_UNREACHABLE));
  await later();
  expect(screen.getAllByRole("alert")).toHaveLength(5);
  expect(forget).not.toHaveBeenCalled();

  health = "healthy";
  await later();
  // The one that is kept elsewhere goes with what is kept there.
  expect(forget).toHaveBeenCalledTimes(1);
  expect(screen.getAllByRole("alert").map(({ textContent }) => textContent)).toEqual([
    HQ_UNREACHABLE,
    "Enter a name.",
  ]);
  expect(screen.getByLabelText("Key").getAttribute("aria-invalid")).toBeNull();

  health = "unhealthy";
  rerender(told(null));
  rerender(told(HQ_UNREACHABLE));
  expect(screen.getAllByRole("alert")).toHaveLength(5);
});

function Saver({ save }: { save: () => Promise<void> }) {
  const { run } = useWrite("The rule could not be saved");
  return (
    <button type="button" onClick={() => run(save)}>
      Save
    </button>
  );
}

test("who has left is told of a failure until the change is tried again", async () => {
  const answer = Promise.withResolvers<void>();
  render(<Saver save={() => answer.promise} />);
  fireEvent.click(screen.getByText("Save"));
  cleanup();
  await act(async () => answer.reject(new Error("Not now.")));
  const toast = () => useUndoToastStore.getState().toast?.message;
  expect(toast()).toBe("The rule could not be saved: Not now.");

  render(<Saver save={async () => {}} />);
  await act(async () => fireEvent.click(screen.getByText("Save")));
  expect(toast()).toBeUndefined();
});

test("who has left isn't told that a change failed while nobody knows", async () => {
  const outcome = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<void>();
  render(<Saver save={() => answer.promise} />);
  fireEvent.click(screen.getByText("Save"));
  cleanup();
  await act(async () => answer.reject(new OutcomeUnknownError(outcome.promise)));
  const toast = () => useUndoToastStore.getState().toast?.message;
  expect(toast()).toMatch(/^The rule may not have been saved: HQ did not answer\./);
  await act(async () => outcome.resolve());
  expect(toast()).toBeUndefined();
});
