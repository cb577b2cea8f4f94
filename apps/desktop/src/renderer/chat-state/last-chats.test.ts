import { expect, test } from "vitest";
import { draftKey, keepDraft } from "../drafts/drafts.ts";
import { bringBackChats } from "./last-chats.ts";
import { useChatStore } from "./use-chat-store.ts";

test("the chats of an older version, which named them otherwise, are brought back", () => {
  const left = { tabs: ["gateway:c1"], chats: [], selected: "gateway:c1", unread: ["gateway:c1"] };
  keepDraft(draftKey("hq", "chats"), { ...left, heardUntil: "2026-01-01" });
  bringBackChats();
  const { openTabKeys, selectedKey, unreadConversations } = useChatStore.getState();
  expect([openTabKeys, selectedKey, [...unreadConversations]]).toEqual([["c1"], "c1", ["c1"]]);
});
