// @vitest-environment happy-dom
import { act, render, screen } from "@testing-library/react";
import { test } from "vitest";
import { summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { BrowserTab } from "./browser-tab.tsx";

test("a browser that the agent opens shows as in use once its chat tells of the run", async () => {
  const profile = { name: "default", lastUsedAt: "2026-01-05T08:00:00Z", sizeBytes: 1 };
  let inUse = false;
  installFakeBridge({ browserProfilesList: async () => [{ ...profile, inUse }] });
  const chat = summary();
  render(<BrowserTab agentId={chat.agentId} />);
  await screen.findByText("default");
  inUse = true;
  act(() => useChatStore.setState({ conversations: [chat] }));
  await screen.findByText("In use");
});
