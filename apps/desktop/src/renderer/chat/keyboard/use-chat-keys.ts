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
import { tabBeside, tabForDigit } from "../tabs/tab-steps.ts";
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
    const { openTabKeys: tabs, selectedKey: selected } = useChatStore.getState();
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
        return showTab(tabBeside(tabs, selected, 1));
      case "previous-tab":
        return showTab(tabBeside(tabs, selected, -1));
      default:
        return showTab(tabForDigit(tabs, Number(command.slice("tab-".length))));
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
  const { openTabKeys: tabs, selectedKey: selected } = useChatStore.getState();
  if (altKey) {
    const step = ({ ArrowLeft: -1, ArrowRight: 1 } as const)[key];
    return step && (() => selected && showTab(tabBeside(tabs, selected, step)));
  }
  const action = isChord(event, CLOSE_TAB)
    ? closeShown
    : canArchive && isChord(event, ARCHIVE)
      ? archiveSelected
      : undefined;
  // The next chat takes the place of the one that was meant.
  return action && (() => void (isPressedAgain(event) || action()));
}

/** A chat that the HQ is still making has no tab yet: the last one is on show again. */
function closeShown(): void {
  const { closeTab, reserveMainChatSelection } = useChatStore.getState();
  const shown = shownChatKey(useChatStore.getState());
  if (shown) closeTab(shown);
  else reserveMainChatSelection();
}

/** Also the one on show: a new chat that is still being made would take its place. */
function showTab(key: ConversationKey | undefined): void {
  if (key) showChat(key);
}
