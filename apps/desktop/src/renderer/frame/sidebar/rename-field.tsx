import { type KeyboardEvent, useRef } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { conversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { isComposing } from "../../hands/is-composing.ts";
import { onLeave, selectName } from "../../hands/name-field.ts";
import { useDraft } from "../../hq-state/drafts.ts";
import { inputClass } from "../../ui/field.tsx";
import { closeNameField, renameChat } from "./chat-rows.ts";
import { focusNext } from "./focus-next.ts";

export function RenameField({ chat }: { chat: ConversationSummary }) {
  const draft = useDraft(draftOwner(conversationKey(chat)), "name", chat.title);
  // Closing the field takes it away under the focus, and that blur would save once more.
  const closed = useRef(false);
  const close = (then: () => void) => {
    if (closed.current) return;
    closed.current = true;
    draft.letGo();
    then();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposing(event.nativeEvent)) return;
    const { value } = event.currentTarget;
    if (event.key !== "Enter" && event.key !== "Escape") return;
    // The same press would otherwise reach the row that takes the focus, and open its chat.
    event.preventDefault();
    close(() => (event.key === "Enter" ? renameChat(chat, value) : closeNameField()));
    focusNext(conversationKey(chat));
  };

  return (
    <input
      aria-label="Chat name"
      dir="auto"
      autoComplete="off"
      value={draft.value}
      onChange={({ target }) => draft.write(target.value)}
      ref={selectName}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
      autoFocus
      onKeyDown={onKeyDown}
      onBlur={onLeave(({ value }) => close(() => renameChat(chat, value)))}
      className={`${inputClass} h-8 text-ui`}
    />
  );
}
