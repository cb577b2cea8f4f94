import { create } from "zustand";
import type { PendingInput } from "../../../shared/chat-frames.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftedFields, draftKey, keepDraft, PICTURES, readDraft } from "../../drafts/drafts.ts";
import { isEqual } from "../../lib/reuse.ts";
import { withoutKey } from "../../lib/without.ts";
import { asSent, createDraft, type DraftStore } from "../composer/draft.ts";
import { onRemoval } from "../on-removal.ts";
import { addOutgoing } from "../outbox/outbox.ts";

const TOO_LATE =
  "This Follow Up was sent or removed before you saved it. Your changes were not sent.";

interface Editor {
  readonly inputId: string;
  readonly draft: DraftStore;
  /** The key under which its pictures are kept. */
  readonly pictures: string;
}

/** The follow-ups that are being edited. Like any draft they outlive the screen and their HQ's turn. */
export const useFollowUpEditors = create<Readonly<Record<string, Editor>>>()(() => ({}));

export const editorKey = (conversation: ConversationKey, inputId: string): string =>
  draftKey(draftOwner(conversation), `follow-up ${inputId}`);

const picturesKey = (conversation: ConversationKey, inputId: string): string =>
  draftKey(draftOwner(conversation), `follow-up ${inputId} ${PICTURES}`);

type Item = Pick<PendingInput, "inputId" | "text" | "images">;

/** As it was left. */
const readEdit = (conversation: ConversationKey, { inputId, text, images = [] }: Item) => ({
  text: readDraft(editorKey(conversation, inputId), text),
  images: readDraft(picturesKey(conversation, inputId), images),
});

export function openEditor(conversation: ConversationKey, item: Item): void {
  const { inputId, images = [] } = item;
  const key = editorKey(conversation, inputId);
  const pictures = picturesKey(conversation, inputId);
  const draft = createDraft(item.text, images);
  draft.setState(readEdit(conversation, item));
  draft.subscribe((now, before) => {
    // A picture or an answer may still come once the editor is closed.
    if (useFollowUpEditors.getState()[key]?.draft !== draft) return;
    keepDraft(key, now.text === item.text ? undefined : now.text);
    if (now.images === before.images) return;
    keepDraft(pictures, isEqual(now.images, images) ? undefined : now.images);
  });
  useFollowUpEditors.setState({ [key]: { inputId, draft, pictures } });
}

/**
 * What was changed before the page was loaded anew: closed, it would go out unchanged unnoticed. Where
 * the follow-up has gone out since, the change is rescued like any other.
 */
export function reopenEdits(conversation: ConversationKey, queued: readonly PendingInput[]): void {
  for (const field of draftedFields(draftOwner(conversation))) {
    const [, inputId] = /^follow-up (.+?)( pictures)?$/.exec(field) ?? [];
    if (!inputId) continue;
    const { text = "", images = [] } = queued.find((item) => item.inputId === inputId) ?? {};
    const item = { inputId, text, images };
    const isOpen = editorKey(conversation, inputId) in useFollowUpEditors.getState();
    const isChanged = !isEqual(readEdit(conversation, item), { text, images });
    if (!isOpen && isChanged) openEditor(conversation, item);
  }
}

export function closeEditor(key: string): void {
  const editor = useFollowUpEditors.getState()[key];
  if (editor) keepDraft(editor.pictures, undefined);
  keepDraft(key, undefined);
  useFollowUpEditors.setState((editors) => withoutKey(editors, key), true);
}

/**
 * Where a follow-up has gone out or away, what was changed in it stays as a message of its own that
 * wasn't sent. Answers whether an editor was closed.
 */
export function rescueEdits(conversation: ConversationKey, queuedIds: readonly string[]): boolean {
  const orphans = editorsIn(conversation).filter(([, { inputId }]) => !queuedIds.includes(inputId));
  const inputs = useChatStore.getState().projections[conversation]?.inputs;
  for (const [key, { inputId, draft }] of orphans) {
    const message = asSent(draft.getState());
    const isEmpty = message.text === "" && message.images.length === 0;
    const isUnchanged = isEqual(message, asSent(draft.getInitialState()));
    // It may have gone out as it was just saved, before the answer to that was here.
    const { text, images = [] } = inputs?.get(inputId) ?? {};
    const isSaved = isEqual(message, { text, images });
    if (!isEmpty && !isUnchanged && !isSaved) {
      addOutgoing(conversation, { ...message, returned: TOO_LATE });
    }
    closeEditor(key);
  }
  return orphans.length > 0;
}

/** Another HQ's keys are others, whatever its conversations are called. */
const editorsIn = (conversation: ConversationKey) =>
  Object.entries(useFollowUpEditors.getState()).filter(
    ([key, { inputId }]) => key === editorKey(conversation, inputId),
  );

onRemoval(({ key: conversation }) => {
  for (const [key] of editorsIn(conversation)) closeEditor(key);
});
