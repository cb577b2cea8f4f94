// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { useWrite } from "../asking/use-write.ts";
import { settle } from "../hq-state/settle.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { answerLost, failure, installFakeBridge } from "../testing/fake-bridge.ts";
import { FailureLine } from "./failure-line.tsx";

afterEach(cleanup);

function Saver({ save }: { save: () => Promise<void> }) {
  const { failure, run } = useWrite(["The rule", "saved"]);
  return (
    <>
      <button type="button" onClick={() => run(save)}>
        Save
      </button>
      <FailureLine>{failure}</FailureLine>
    </>
  );
}

test("what failed for the HQ's absence is said until that is over, and nothing else goes with it", async () => {
  const save = vi.fn(async () => {});
  const { emit } = installFakeBridge();
  render(<Saver save={save} />);
  const press = () => act(async () => fireEvent.click(screen.getByText("Save")));
  const isBack = () => act(() => emit("gatewayOnStatus", "healthy"));

  save.mockRejectedValueOnce(failure("The disk is full.", "hqUnreachable"));
  await press();
  expect(screen.getByRole("alert").textContent).toBe("The disk is full.");
  isBack();
  expect(screen.queryByRole("alert")).toBeNull();

  save.mockRejectedValueOnce(failure("The disk is full."));
  await press();
  isBack();
  expect(screen.getByRole("alert").textContent).toBe("The disk is full.");
});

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

test("who has left isn't told that a change failed where nobody will know", async () => {
  render(<Saver save={() => settle(() => Promise.reject(answerLost()))} />);
  fireEvent.click(screen.getByText("Save"));
  cleanup();
  await act(async () => {});
  expect(useUndoToastStore.getState().toast?.message).toMatch(
    /^The rule may not have been saved: HQ did not answer\. It may still have done this/,
  );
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
