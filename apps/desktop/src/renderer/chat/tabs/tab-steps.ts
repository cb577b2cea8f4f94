import type { ConversationKey } from "../../chat-state/conversation-keys.ts";

type Tabs = readonly ConversationKey[];

/** The tab some places further; both ends meet. */
export function tabBeside(
  tabs: Tabs,
  selected: ConversationKey | null,
  step: 1 | -1,
): ConversationKey | undefined {
  const place = tabs.indexOf(selected ?? "");
  return tabs[(place + step + tabs.length) % tabs.length];
}

/** The tab for the keys 1 to 8; the key 9 stands for the last one. */
export const tabForDigit = (tabs: Tabs, digit: number): ConversationKey | undefined =>
  digit === 9 ? tabs.at(-1) : tabs[digit - 1];
