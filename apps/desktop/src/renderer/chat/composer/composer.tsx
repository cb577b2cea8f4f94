import { SendHorizontal, Square } from "lucide-react";
import {
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useState,
} from "react";
import { useStore } from "zustand";
import { composerKeyAction } from "../../chat-state/composer-keys.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { stopReply } from "../../chat-state/stop-reply.ts";
import { focusUnlessWriting } from "../../hands/focus-unless-writing.ts";
import { isComposing } from "../../hands/is-composing.ts";
import { isTyping } from "../../hands/typing.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { TextBox } from "../../ui/text-box.tsx";
import { CHAT_TITLE } from "../chat-title.tsx";
import { useKeptCaret } from "../keyboard/kept-caret.ts";
import { goHome, messageBox } from "../keyboard/keyboard-home.ts";
import { useHeldMessages } from "../outbox/held-messages.ts";
import { useOutgoing } from "../outbox/outbox.ts";
import { UnsentMessages } from "../outbox/unsent-messages.tsx";
import { AttachButton } from "./attach-button.tsx";
import { ComposerProblems } from "./composer-problems.tsx";
import { draftFor } from "./conversation-drafts.ts";
import { deliver } from "./deliver.ts";
import type { Delivery } from "./delivery-choice.ts";
import { DeliveryChooser } from "./delivery-chooser.tsx";
import { addImageFiles, isComplete, removeImage } from "./draft.ts";
import { isNameOf, pastedFiles } from "./images.ts";
import { Thumbnails } from "./thumbnails.tsx";
import { useMaxImages } from "./use-max-images.ts";

/** The field for them, which takes what is dropped anywhere on the chat. */
export const MESSAGE_IMAGES = "message-images";

interface ComposerProps {
  conversationKey: ConversationKey;
  /** The reply that runs. */
  activeTurnId: string | null;
  /** Messages can be written and sent. Where the HQ is away they wait for it. */
  isEditable: boolean;
  placeholder: string;
}

/** The message box of one conversation. What is written in it stays when the user goes elsewhere. */
export function ChatComposer({
  conversationKey,
  activeTurnId,
  isEditable,
  placeholder,
}: ComposerProps) {
  const isReplying = activeTurnId !== null;
  const maxImages = useMaxImages();
  const draftStore = draftFor(conversationKey);
  const draft = useStore(draftStore);
  const returnKeySends = useUIStore((state) => state.composerReturnKeySends);
  const canSend = isEditable && isComplete(draft, maxImages);
  const isSending = useOutgoing(conversationKey).some(({ returned }) => returned === undefined);
  /** The reply for which the user chooses how the message reaches it. */
  const [askedFor, askFor] = useState<string | null>(null);
  // There is nothing to choose any more once that has ended, also when the next one has begun.
  if (askedFor && !(askedFor === activeTurnId && canSend)) askFor(null);

  useKeptCaret(draftStore);
  useFocusWhenEditable(isEditable);

  const submit = (wantsChoice: boolean) => {
    if (!canSend) return;
    if (isReplying && wantsChoice) askFor(activeTurnId);
    else deliver(conversationKey, draftStore);
  };
  const choose = (delivery: Delivery) => {
    askFor(null);
    deliver(conversationKey, draftStore, delivery);
  };

  const attach = (files: readonly File[]) => void addImageFiles(draftStore, files, maxImages);

  const stop = ({ detail: clicks }: MouseEvent) => {
    // The button stays until the HQ has stopped, and would swallow what is typed meanwhile. By keyboard
    // a second press is still meant for it.
    if (clicks > 0) messageBox.current?.focus();
    void stopReply(conversationKey);
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (isComposing(event.nativeEvent)) return;
    const { key, shiftKey, metaKey, ctrlKey, currentTarget } = event;
    const hasModifier = metaKey || ctrlKey;
    const action = composerKeyAction(key, shiftKey, hasModifier, returnKeySends);
    if (action === "send") {
      event.preventDefault();
      // Where Return breaks the line, this is how one sends, and what is typed on would answer the
      // question. With Shift it always asks.
      submit(hasModifier && (returnKeySends || shiftKey));
    }
    // On Return the field breaks the line by itself. An empty one has no line to break: there the
    // keyboard goes up, to what stands above.
    if (action === "newline" && key === "Tab" && currentTarget.value !== "") {
      event.preventDefault();
      // As if it was typed: it can be undone.
      document.execCommand("insertText", false, "\n");
    }
  };

  return (
    <div className="contents">
      <Thumbnails
        images={draft.images}
        name="Attachment"
        disabled={!isEditable}
        onRemove={(image) => removeImage(draftStore, image)}
      />
      <UnsentMessages conversationKey={conversationKey} draft={draftStore} />
      <ComposerProblems
        conversationKey={conversationKey}
        draft={draftStore}
        maxImages={maxImages}
      />
      <form
        onSubmit={(event: FormEvent) => {
          event.preventDefault();
          // The button is switched off from here on, and would take the keyboard with it.
          messageBox.current?.focus();
          submit(false);
        }}
        data-sending={isSending || undefined}
        className="sticky bottom-0 flex min-h-11 items-end gap-1 rounded-card bg-panel p-1.5 ring-1 ring-line-strong ring-inset transition-shadow focus-within:ring-accent/70"
      >
        <AttachButton
          id={MESSAGE_IMAGES}
          label="Choose image attachments"
          tooltip="Attach images"
          disabled={!isEditable}
          onFiles={attach}
        />
        <TextBox
          ref={messageBox}
          aria-label="Message"
          // Whoever comes here by a key from another chat hears which one it is.
          aria-describedby={CHAT_TITLE}
          rows={1}
          value={draft.text}
          placeholder={placeholder}
          disabled={!isEditable}
          onChange={({ currentTarget }) => draftStore.setState({ text: currentTarget.value })}
          onKeyDown={onKeyDown}
          onPaste={(event) => {
            const files = pastedFiles(event.clipboardData);
            if (files.length > 0) attach(files);
            if (isNameOf(files, event.clipboardData.getData("text/plain"))) event.preventDefault();
          }}
          className="field-sizing-content max-h-40 min-h-8 min-w-0 flex-1 resize-none self-stretch bg-transparent px-1.5 py-1 text-body outline-none placeholder:text-ink-faint disabled:opacity-60"
        />
        {isReplying && (
          <IconButton label="Cancel response" onClick={stop} className="bg-overlay text-ink">
            <Square className="size-3! rounded-small fill-current" />
          </IconButton>
        )}
        {(isEditable || !isReplying) && (
          <IconButton
            type="submit"
            label="Send message"
            disabled={!canSend}
            className="relative bg-brand text-on-brand hover:bg-brand-strong hover:text-on-brand active:bg-brand disabled:bg-transparent disabled:text-ink-muted"
          >
            <SendHorizontal />
            {!canSend && <OnItsWay conversationKey={conversationKey} />}
          </IconButton>
        )}
      </form>
      {askedFor && <DeliveryChooser onChoose={choose} onDismiss={() => askFor(null)} />}
    </div>
  );
}

/** The HQ may take seconds for a message: until it has it, the button shows that it is being sent. */
function OnItsWay({ conversationKey }: Pick<ComposerProps, "conversationKey">) {
  const held = useHeldMessages(conversationKey);
  const isOnItsWay = useOutgoing(conversationKey).length > held.length;
  return (
    isOnItsWay && (
      <span className="absolute inset-0.5 flex animate-appear-late">
        <Spinner className="size-full" />
      </span>
    )
  );
}

/** Ready to type, unless the user is typing somewhere else already. */
function useFocusWhenEditable(isEditable: boolean): void {
  // At once where the last chat's field had the keyboard: no letter is typed between the two.
  useLayoutEffect(() => {
    if (isEditable) goHome();
  }, [isEditable]);
  useEffect(() => {
    if (!isEditable) return;
    const frame = requestAnimationFrame(() => {
      // Where the last chat was deleted elsewhere, the notice of that is read first.
      const isTold = document.activeElement?.matches("[role=status]");
      if (!isTold && !isTyping()) focusUnlessWriting(messageBox.current);
    });
    return () => cancelAnimationFrame(frame);
  }, [isEditable]);
}
