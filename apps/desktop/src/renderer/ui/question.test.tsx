// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useRef, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { ignoreStrayPresses } from "../hands/stray-presses.ts";
import { ConfirmDialog } from "./confirm-dialog.tsx";
import { Question } from "./question.tsx";

const remove = vi.fn();

/** Its button gives way to the question. */
function Row({ busy = false }) {
  const [isAsking, setAsking] = useState(false);
  const asker = useRef<HTMLButtonElement>(null);
  if (!isAsking) {
    return (
      <button ref={asker} type="button" onClick={() => setAsking(true)}>
        Remove…
      </button>
    );
  }
  return (
    <Question yes="Remove" busy={busy} asker={asker} onYes={remove} onNo={() => setAsking(false)}>
      Remove it?
    </Question>
  );
}

const button = (name: string) => screen.getByRole("button", { name });
const ask = () => fireEvent.click(button("Remove…"));

afterEach(cleanup);

test.each([
  ["Escape", () => fireEvent.keyDown(button("Cancel"), { key: "Escape" })],
  ["a click elsewhere", () => fireEvent.click(document.body)],
  [
    "the safe answer, which has the focus",
    () => fireEvent.click(document.activeElement as Element),
  ],
])("%s leaves everything as it was, the focus too", (_, leave) => {
  render(<Row />);
  ask();
  fireEvent.click(screen.getByText("Remove it?"));
  leave();
  expect(document.activeElement).toBe(button("Remove…"));
  expect(remove).not.toHaveBeenCalled();
});

test("a yes that is on its way can't be taken back", () => {
  render(<Row busy />);
  ask();
  fireEvent.keyDown(button("Cancel"), { key: "Escape" });
  fireEvent.click(document.body);
  expect(screen.getByRole("group", { name: "Remove it?" })).toBeTruthy();
});

test("a dialog that comes up under the resting pointer isn't answered by a click meant for what was there", () => {
  ignoreStrayPresses(window);
  const place = { clientX: 5, clientY: 5 };
  fireEvent.mouseMove(document.body, place);
  render(
    <ConfirmDialog
      wish="It could not be removed"
      title="Remove it?"
      confirmLabel="Remove"
      onConfirm={remove}
      onClose={() => {}}
    />,
  );
  fireEvent.mouseOver(button("Remove"), place);
  fireEvent.pointerDown(button("Remove"), place);
  fireEvent.click(button("Remove"), { ...place, detail: 1 });
  expect(remove).not.toHaveBeenCalled();
  fireEvent.mouseMove(button("Remove"), { clientX: 6, clientY: 5 });
  fireEvent.mouseOver(button("Remove"), { clientX: 7, clientY: 5 });
  fireEvent.pointerDown(button("Remove"), { clientX: 7, clientY: 5 });
  fireEvent.click(button("Remove"), { clientX: 7, clientY: 5, detail: 1 });
  expect(remove).toHaveBeenCalledOnce();
});
