import { useRef, useState } from "react";
import type { ConversationSummary } from "../../shared/conversations.ts";
import { useIsShown } from "../asking/use-is-shown.ts";
import { isRevisionConflict, renameFailure } from "../chat-state/chat-errors.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { cx } from "../ui/cx.ts";
import { NameField, onLeave } from "../ui/name-field.tsx";
import { showFailure } from "./toasts.tsx";

interface TitleFieldProps {
  chat: ConversationSummary;
  label: string;
  onClose: () => void;
  onFailure?: (sentence: string) => void;
  className?: string;
}

/**
 * Renames a chat in its place. When somebody else renamed it first, the field stays open, and
 * another Return puts the typed title over the newer one.
 */
export function TitleField({
  chat,
  label,
  onClose,
  onFailure = showFailure,
  className,
}: TitleFieldProps) {
  /** The chat may get another name while nothing is typed here. */
  const [untouched] = useState(chat.title);
  const [last, setLast] = useState<{ readonly title: string; readonly isSaving: boolean }>();
  /** A field that goes loses the focus, which must not save once more. */
  const isClosed = useRef(false);
  const isShown = useIsShown();

  const close = () => {
    // While the name was being saved, the next field may have been opened.
    if (isClosed.current) return;
    isClosed.current = true;
    onClose();
  };

  const save = async (typed: string, isExplicit: boolean) => {
    const title = typed.trim();
    if (isClosed.current || last?.isSaving) return;
    const isUntouched = !last && title === untouched;
    if (!title || isUntouched || title === chat.title) return close();
    if (last?.title === title && !isExplicit) return;
    setLast({ title, isSaving: true });
    try {
      await useChatStore.getState().renameConversation(chat.id, title);
    } catch (failure) {
      if (isRevisionConflict(failure) && isShown()) return setLast({ title, isSaving: false });
      onFailure(renameFailure(title, failure));
    }
    close();
  };

  return (
    <NameField
      aria-label={label}
      defaultValue={untouched}
      // What was typed now would go with the field.
      readOnly={last?.isSaving}
      keepsKeys
      onSave={(typed) => save(typed, true)}
      onCancel={close}
      // Closing the field moves the focus, so it waits until the focus is where the user has put it.
      onBlur={onLeave(({ value }) => setTimeout(() => save(value, false)))}
      className={cx(
        "h-7 min-w-0 rounded-small bg-canvas px-2 text-ink text-ui outline-none ring-1 ring-accent ring-inset",
        className,
      )}
    />
  );
}
