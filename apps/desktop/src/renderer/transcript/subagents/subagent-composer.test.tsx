// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { SubagentComposer } from "./subagent-composer.tsx";

afterEach(cleanup);

test.each([
  ["goes out after it, as it stood there", ["and hurry, or del"], ["Yes", "and hurry"], ", or del"],
  ["doesn't go out once it was taken back", ["", "and hurry not"], ["Yes"], "and hurry not"],
])("what is sent while the message before is on its way %s", async (_, changes, told, left) => {
  const { calls } = installFakeBridge({
    draftsWrite: () => undefined,
    subagentResume: async () => ({ ok: true }),
    subagentsList: async () => [],
  });
  const onSend = (text: string) => void useChatStore.getState().resumeSubagent("s2", text);
  render(<SubagentComposer subagentId="s2" placeholder="Answer…" onSend={onSend} />);
  const field = screen.getByRole("textbox");
  const say = (value: string) => {
    fireEvent.change(field, { target: { value } });
    fireEvent.keyDown(field, { key: "Enter", ctrlKey: true });
  };
  await act(async () => {
    say("Yes");
    say("Yes\n\nand hurry");
    for (const text of changes) fireEvent.change(field, { target: { value: `Yes\n\n${text}` } });
  });
  await act(async () => {});
  const sent = calls.filter(([method]) => method === "subagentResume");
  expect(sent.map(([, , text]) => text)).toEqual(told);
  expect(field).toHaveProperty("value", left);
});
