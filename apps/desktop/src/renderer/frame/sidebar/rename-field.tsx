import { type KeyboardEvent, useRef, useState } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { conversationKey } from "../../chat-state/conversation-keys.ts";
import { isComposing } from "../../lib/is-composing.ts";
import { inputClass } from "../../ui/field.tsx";
import { closeNameField, renameChat } from "./chat-rows.ts";
import { focusNext } from "./focus-next.ts";

export function RenameField({ chat }: { chat: ConversationSummary }) {
  /** The chat may get another name while nothing is typed here. */
  const [untouched] = useState(chat.title);
  const save = (typed: string) =>
    typed === untouched ? closeNameField() : renameChat(chat, typed);
  // Closing the field takes it away under the focus, and that blur would save once more.
  const closed = useRef(false);
  const close = (then: () => void) => {
    if (closed.current) return;
    closed.current = true;
    then();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposing(event.nativeEvent)) return;
    const { value } = event.currentTarget;
    if (event.key !== "Enter" && event.key !== "Escape") return;
    close(() => (event.key === "Enter" ? save(value) : closeNameField()));
    focusNext(conversationKey(chat));
  };

  return (
    <input
      aria-label="Chat name"
      defaultValue={untouched}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
      autoFocus
      onFocus={({ currentTarget: field }) => {
        field.select();
        // A long name shows its beginning.
        field.scrollLeft = 0;
      }}
      onKeyDown={onKeyDown}
      onBlur={({ currentTarget: { value } }) => close(() => save(value))}
      className={`${inputClass} h-8 text-ui`}
    />
  );
}
