// @vitest-environment happy-dom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { SubagentComposer } from "./subagent-composer.tsx";

test("what is sent while the message before is on its way goes out after it, as it stood there", async () => {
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
    fireEvent.change(field, { target: { value: "Yes\n\nand hurry, or del" } });
  });
  await act(async () => {});
  const sent = calls.filter(([method]) => method === "subagentResume");
  expect(sent.map(([, , text]) => text)).toEqual(["Yes", "and hurry"]);
  expect(field).toHaveProperty("value", ", or del");
});
