// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { PendingInput } from "../../../shared/chat-frames.ts";
import { bootstrap, inputFrame, pendingInput } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { keepDraft } from "../../drafts/drafts.ts";
import { dates, messageBox, openChat, plans, show, write } from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";
import { editorKey, useFollowUpEditors } from "./follow-up-editors.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const first = pendingInput("first");
const second = pendingInput("second", { enqueueOrder: 2, routedBy: "auto" });
const running = { ...plans, status: "running", activeTurnId: "run" } as const;

async function openQueue(answers: Partial<BridgeApi> = {}) {
  const chat = await openChat(answers);
  chat.hq.c1 = bootstrap({ pendingInputs: [first, second] }, running);
  await show(dates);
  await show(plans);
  return chat;
}

const click = async (name: string) => {
  const button = screen.getByRole("button", { name });
  button.focus();
  fireEvent.click(button);
  await after(0);
};
const unsent = () => screen.getByRole("list", { name: "Not sent yet" }).textContent;
const editor = () =>
  screen.getByRole<HTMLTextAreaElement>("textbox", {
    name: "Edit Follow Up text, position 1 of 2",
  });
const rewrite = (text: string) => fireEvent.change(editor(), { target: { value: text } });
const attach = () =>
  fireEvent.change(screen.getByLabelText("Attach images to Follow Up", { selector: "input" }), {
    target: { files: [new File(["x"], "a.png", { type: "image/png" })] },
  });
const tell = async (
  type: "input_accepted" | "input_updated" | "input_removed",
  seq: number,
  input: PendingInput,
) => {
  await act(() => useChatStore.getState().applyFrame(inputFrame(type, seq, input)));
  await after(20);
};

test("an edit replaces one from elsewhere only when asked again, and gives the focus back", async () => {
  const edit = vi.fn<BridgeApi["chatEditFollowUp"]>(async (_, { text, expectedRevision }) =>
    inputFrame("input_updated", 2, { ...first, text, revision: expectedRevision + 1 }),
  );
  await openQueue({ chatEditFollowUp: edit });
  await click("Edit Follow Up, position 1 of 2");
  rewrite("mine");
  await tell("input_updated", 1, { ...first, text: "theirs", revision: 5 });
  expect(editor().value).toBe("mine");
  await click("Save Follow Up");
  expect(screen.getByRole("alert").textContent).toMatch(/replace the new text: “theirs”/);
  expect(edit).not.toHaveBeenCalled();
  await click("Save Follow Up");
  expect(edit.mock.calls.map(([, request]) => request)).toMatchObject([
    { text: "mine", expectedRevision: 5 },
  ]);
  expect(document.activeElement?.getAttribute("aria-label")).toBe(
    "Edit Follow Up, position 1 of 2",
  );
});

test("what is written while an edit is saved stays open, to be saved over that", async () => {
  const edit = vi.fn<BridgeApi["chatEditFollowUp"]>(async (_, { text, expectedRevision }) => {
    rewrite("newer");
    const revision = expectedRevision + 1;
    return inputFrame("input_updated", revision - 1, { ...first, text, revision });
  });
  await openQueue({ chatEditFollowUp: edit });
  await click("Edit Follow Up, position 1 of 2");
  rewrite("new");
  await click("Save Follow Up");
  expect(editor().value).toBe("newer");
  await click("Save Follow Up");
  expect(edit.mock.calls.map(([, { text }]) => text)).toEqual(["new", "newer"]);
});

test("a picture that is still read when the edit is saved or given up belongs to it", async () => {
  await openQueue({
    chatEditFollowUp: async (_, { text }) => {
      attach();
      return inputFrame("input_updated", 1, { ...first, text, revision: 2 });
    },
  });
  await click("Edit Follow Up, position 1 of 2");
  rewrite("new");
  await click("Save Follow Up");
  await act(() => expect.poll(() => screen.queryByAltText("Editor attachment 1")).toBeTruthy());
  attach();
  rewrite("given up");
  await click("Cancel edit");
  await after(50);
  await show(dates);
  await show(plans);
  expect(screen.queryByRole("textbox", { name: /^Edit Follow Up text/ })).toBeNull();
});

test("a change that wasn't saved before a reload is open again, or moves on when it comes too late", async () => {
  await openQueue();
  await click("Edit Follow Up, position 1 of 2");
  rewrite("with the right date");
  await act(() => useFollowUpEditors.setState({}, true));
  await show(dates);
  await show(plans);
  expect(editor().value).toBe("with the right date");
  expect(document.activeElement).toBe(messageBox());

  rewrite(first.text);
  attach();
  await act(() => vi.waitFor(() => screen.getByAltText("Editor attachment 1")));
  await act(() => useFollowUpEditors.setState({}, true));
  await show(dates);
  await show(plans);
  expect(screen.getByAltText("Editor attachment 1")).toBeTruthy();
  await click("Cancel edit");
  await click("Edit Follow Up, position 1 of 2");
  expect(screen.queryByAltText("Editor attachment 1")).toBeNull();
  keepDraft(editorKey("c2", "gone out since"), "with the right place");
  await show(dates);
  expect(unsent()).toContain("with the right place");
});

test("an edit whose follow-up goes out first stays beside what is being written", async () => {
  await openQueue();
  write("And");
  await click("Edit Follow Up, position 1 of 2");
  expect(editor().selectionStart).toBe(first.text.length);
  rewrite("with the right date");
  await show(dates);
  await show(plans);
  expect(editor().value).toBe("with the right date");
  editor().focus();
  await tell("input_updated", 1, { ...first, state: "delivering", revision: 2 });
  expect(screen.getByText("Delivering…")).toBeTruthy();
  expect(unsent()).toContain("with the right date");
  expect(messageBox().value).toBe("And");
  expect(document.activeElement).toBe(messageBox());
});

test("nothing is left of a follow-up that was emptied when it goes out", async () => {
  await openQueue();
  await click("Edit Follow Up, position 1 of 2");
  rewrite("");
  await tell("input_updated", 1, { ...first, state: "delivering", revision: 2 });
  expect(screen.queryByRole("list", { name: "Not sent yet" })).toBeNull();
});

test("an edit that was saved just before its follow-up goes out doesn't move there", async () => {
  await openQueue({ chatEditFollowUp: () => new Promise(() => {}) });
  await click("Edit Follow Up, position 1 of 2");
  rewrite("with the right date");
  await click("Save Follow Up");
  const saved = { ...first, text: "with the right date", revision: 2 };
  await tell("input_updated", 1, saved);
  await tell("input_updated", 2, { ...saved, state: "delivering", revision: 3 });
  expect(screen.getByText("Delivering…")).toBeTruthy();
  expect(messageBox().value).toBe("");
});

test("after a removal the focus goes to the next follow-up, then to the message box", async () => {
  let seq = 0;
  await openQueue({
    chatRemoveFollowUp: async (_, __, inputId) => {
      seq += 1;
      return inputFrame("input_removed", seq, { ...pendingInput(inputId), state: "removed" });
    },
  });
  await click("Remove Follow Up, position 1 of 2");
  expect(document.activeElement?.getAttribute("aria-label")).toBe(
    "Edit Follow Up, position 1 of 1",
  );
  expect(screen.getByLabelText("Auto-queued Follow Up, position 1 of 1")).toBeTruthy();
  await click("Remove Follow Up, position 1 of 1");
  await after(20);
  expect(document.activeElement).toBe(messageBox());
  expect(screen.queryByRole("region", { name: "Follow Up queue" })).toBeNull();
});

test("a removal can't be asked for twice, and one that failed is told also in another chat", async () => {
  let refuse = (_: unknown) => {};
  await openQueue({
    chatRemoveFollowUp: () => new Promise((_, reject) => (refuse = reject)),
  });
  await click("Remove Follow Up, position 1 of 2");
  await show(dates);
  await show(plans);
  const remove = { name: "Remove Follow Up, position 1 of 2" };
  expect(screen.getByRole<HTMLButtonElement>("button", remove).disabled).toBe(true);
  await show(dates);
  refuse(new Error("Busy"));
  await after(20);
  expect(screen.getByText("The Follow Ups could not be changed: Busy")).toBeTruthy();
});

test.each(["Save Follow Up", "Remove Follow Up, position 2 of 2", "Resume Follow Ups"])(
  "'%s' can be pressed again where the HQ never answers",
  async (name) => {
    const change = vi.fn(() => new Promise<never>(() => {}));
    const chat = await openQueue({
      chatEditFollowUp: change,
      chatRemoveFollowUp: change,
      chatResumeFollowUps: change,
    });
    chat.hq.c1 = bootstrap({ pendingInputs: [first, second], queuePaused: true }, plans);
    await show(dates);
    await show(plans);
    await click("Edit Follow Up, position 1 of 2");
    await click(name);
    await after(30_000);
    expect(screen.getByRole("alert").textContent).toContain("has not confirmed this change yet");
    await click(name);
    expect(change).toHaveBeenCalledTimes(2);
  },
);

test("why a change failed goes with its queue, and doesn't stand over the next one", async () => {
  await openQueue({ chatRemoveFollowUp: () => Promise.reject(new Error("It was sent.")) });
  await click("Remove Follow Up, position 1 of 2");
  expect(screen.getByRole("alert").textContent).toBe("It was sent.");
  await tell("input_removed", 1, { ...first, state: "removed" });
  await tell("input_removed", 2, { ...second, state: "removed" });
  await tell("input_accepted", 3, pendingInput("third"));
  expect(screen.getByLabelText("Follow Up, position 1 of 1")).toBeTruthy();
  expect(screen.queryByRole("alert")).toBeNull();
});
