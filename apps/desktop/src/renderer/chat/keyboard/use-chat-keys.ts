import { useEffect, useEffectEvent } from "react";
import { type ChatCommand, letter, type ShortcutChord } from "../../../shared/shortcuts.ts";
import { shownChatKey } from "../../chat-state/coming-chat.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { showChat } from "../../chat-state/show-chat.ts";
import { stopReply } from "../../chat-state/stop-reply.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { isChord } from "../../hands/is-chord.ts";
import { isComposing } from "../../hands/is-composing.ts";
import { isPressedAgain } from "../../hands/stray-presses.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { useShortcutStore } from "../../lib/shortcut-store.ts";
import { archiveSelected } from "./archive-selected.ts";
import { messageBox } from "./keyboard-home.ts";

const CLOSE_TAB = letter("w");
const ARCHIVE: ShortcutChord = { ...letter("a"), shift: true };

interface ChatCommands {
  readonly newChat: () => void;
  readonly toggleBrowser: () => void;
}

/** The keys of the chat screen itself, and the commands that the window's frame hands it. */
export function useChatKeys({ newChat, toggleBrowser }: ChatCommands): void {
  const pending = useShortcutStore((state) => state.pending);
  const canArchive = useHqCapability("chat-archive-v1");

  const run = useEffectEvent((command: ChatCommand) => {
    switch (command) {
      case "new-chat":
        return newChat();
      case "open-chat":
        return toggleBrowser();
      case "focus-composer":
        return messageBox.current?.focus();
      case "stop-reply": {
        const shown = shownChatKey(useChatStore.getState());
        if (shown) void stopReply(shown);
        return;
      }
      case "next-tab":
        return showTabBeside(1);
      case "previous-tab":
        return showTabBeside(-1);
      default: {
        const tab: `tab-${number}` = command;
        return showTabAt(Number(tab.slice("tab-".length)));
      }
    }
  });

  useEffect(() => {
    if (!pending) return;
    useShortcutStore.getState().clear();
    run(pending.command);
  }, [pending]);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const action = isComposing(event) ? undefined : actionFor(event, canArchive);
    if (!action) return;
    event.preventDefault();
    // Pressed in a dialog, they aren't meant for the chat behind it.
    if (!(event.target instanceof Element && event.target.closest("[role=dialog]"))) action();
  });

  useEffect(() => {
    window.addEventListener("keydown", onKeyDown);
    return () => window.removeEventListener("keydown", onKeyDown);
  }, []);
}

function actionFor(event: KeyboardEvent, canArchive: boolean): (() => void) | undefined {
  const { key, metaKey, ctrlKey, altKey } = event;
  if (!metaKey && !ctrlKey) return undefined;
  if (altKey) {
    if (key === "ArrowLeft") return () => showTabBeside(-1);
    return key === "ArrowRight" ? () => showTabBeside(1) : undefined;
  }
  // The next chat takes the place of the one that was meant.
  const isMeant = !isPressedAgain(event);
  if (isChord(event, CLOSE_TAB)) return () => isMeant && closeShown();
  if (canArchive && isChord(event, ARCHIVE)) return () => isMeant && void archiveSelected();
  return undefined;
}

/** A chat that the HQ is still making has no tab yet: the last one is on show again. */
function closeShown(): void {
  const { closeTab, reserveMainChatSelection } = useChatStore.getState();
  const shown = shownChatKey(useChatStore.getState());
  if (shown) closeTab(shown);
  else reserveMainChatSelection();
}

/** The tab some places further; both ends meet. */
function showTabBeside(step: 1 | -1): void {
  const { openTabKeys: tabs, selectedKey } = useChatStore.getState();
  const place = tabs.indexOf(selectedKey ?? "");
  showTab(tabs[(place + step + tabs.length) % tabs.length]);
}

/** The digit 9 stands for the last tab. */
function showTabAt(digit: number): void {
  const { openTabKeys: tabs } = useChatStore.getState();
  showTab(digit === 9 ? tabs.at(-1) : tabs[digit - 1]);
}

/** Also the one on show: a new chat that is still being made would take its place. */
function showTab(key: ConversationKey | undefined): void {
  if (key) showChat(key);
}
