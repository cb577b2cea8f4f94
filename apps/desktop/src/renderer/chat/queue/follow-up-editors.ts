import { create } from "zustand";
import type { PendingInput } from "../../../shared/chat-frames.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftedFields, draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import { isEqual } from "../../lib/reuse.ts";
import { withoutKey } from "../../lib/without.ts";
import { draftFor } from "../composer/conversation-drafts.ts";
import {
  addDraft,
  createDraft,
  type DraftStore,
  payloadFromDraft,
  writeText,
} from "../composer/draft.ts";
import { attachmentFromMobileImage } from "../composer/images.ts";
import { onRemoval } from "../on-removal.ts";

interface Editor {
  readonly inputId: string;
  readonly draft: DraftStore;
}

/** The follow-ups that are being edited. Like any draft they outlive the screen and their HQ's turn. */
export const useFollowUpEditors = create<Readonly<Record<string, Editor>>>()(() => ({}));

export const editorKey = (conversation: ConversationKey, inputId: string): string =>
  draftKey(draftOwner(conversation), `follow-up ${inputId}`);

export function openEditor(
  conversation: ConversationKey,
  item: Pick<PendingInput, "inputId" | "text" | "images">,
): void {
  const { inputId, text, images } = item;
  const key = editorKey(conversation, inputId);
  const draft = createDraft(text, images?.map(attachmentFromMobileImage));
  const kept = readDraft(key, text);
  if (kept !== text) writeText(draft, kept);
  draft.subscribe(({ text }) => {
    // A picture or an answer may still come once the editor is closed.
    if (useFollowUpEditors.getState()[key]?.draft !== draft) return;
    keepDraft(key, text === item.text ? undefined : text);
  });
  useFollowUpEditors.setState({ [key]: { inputId, draft } });
}

/**
 * What was changed before the page was loaded anew: closed, it would go out unchanged unnoticed. Where
 * the follow-up has gone out since, the change is rescued like any other.
 */
export function reopenEdits(conversation: ConversationKey, queued: readonly PendingInput[]): void {
  for (const field of draftedFields(draftOwner(conversation))) {
    const [, inputId] = /^follow-up (.+)$/.exec(field) ?? [];
    if (!inputId) continue;
    const item = queued.find((item) => item.inputId === inputId) ?? { inputId, text: "" };
    const key = editorKey(conversation, inputId);
    const isOpen = key in useFollowUpEditors.getState();
    if (!isOpen && readDraft(key, item.text) !== item.text) openEditor(conversation, item);
  }
}

export function closeEditor(key: string): void {
  keepDraft(key, undefined);
  useFollowUpEditors.setState((editors) => withoutKey(editors, key), true);
}

/**
 * Where a follow-up has gone out or away, what was changed in it moves to the message box. Answers
 * whether an editor was closed.
 */
export function rescueEdits(conversation: ConversationKey, queuedIds: readonly string[]): boolean {
  const orphans = editorsIn(conversation).filter(([, { inputId }]) => !queuedIds.includes(inputId));
  const inputs = useChatStore.getState().projections[conversation]?.inputs;
  for (const [key, { inputId, draft }] of orphans) {
    const { text, images } = inputs?.get(inputId) ?? {};
    // It may have gone out as it was just saved, before the answer to that was here.
    const isSaved = isEqual(payloadFromDraft(draft.getState()), {
      text,
      ...(images && { images }),
    });
    if (draft.getState().revision > 0 && !isSaved) addDraft(draftFor(conversation), draft);
    closeEditor(key);
  }
  return orphans.length > 0;
}

/** Another HQ's keys are others, whatever its conversations are called. */
const editorsIn = (conversation: ConversationKey) =>
  Object.entries(useFollowUpEditors.getState()).filter(
    ([key, { inputId }]) => key === editorKey(conversation, inputId),
  );

onRemoval((conversation) => {
  for (const [key] of editorsIn(conversation)) closeEditor(key);
});
