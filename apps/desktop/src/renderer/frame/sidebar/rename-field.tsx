import { useRef } from "react";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import { draftOwner } from "../../chat-state/conversation-keys.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { inputClass } from "../../ui/field.tsx";
import { NameField, onLeave } from "../../ui/name-field.tsx";
import { closeNameField, renameChat } from "./chat-rows.ts";
import { focusNext } from "./focus-next.ts";

export function RenameField({ chat }: { chat: ConversationSummary }) {
  const key = chat.id;
  const draft = useDraft(draftOwner(key), "name", chat.title);
  // Closing the field takes it away under the focus, and that blur would save once more.
  const closed = useRef(false);
  const close = (then: () => void) => {
    if (closed.current) return;
    closed.current = true;
    draft.letGo();
    then();
  };
  const save = (typed: string) => close(() => renameChat(chat, typed));

  return (
    <NameField
      aria-label="Chat name"
      value={draft.value}
      onChange={({ target }) => draft.write(target.value)}
      onSave={(typed) => {
        save(typed);
        focusNext(key);
      }}
      onCancel={() => {
        close(closeNameField);
        focusNext(key);
      }}
      onBlur={onLeave(({ value }) => save(value))}
      className={`${inputClass} h-8 text-ui`}
    />
  );
}
