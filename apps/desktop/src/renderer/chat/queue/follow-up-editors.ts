import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { createHqStore } from "../../hq-state/hq-store.ts";
import { withoutKey } from "../../lib/without.ts";
import { draftFor } from "../composer/conversation-drafts.ts";
import { addDraft, createDraft, type DraftStore } from "../composer/draft.ts";
import { attachmentFromMobileImage } from "../composer/images.ts";
import { onRemoval } from "../on-removal.ts";

interface Editor {
  readonly conversation: ConversationKey;
  readonly draft: DraftStore;
}

/** The follow-ups that are being edited, by their id. Like any draft they outlive the screen. */
export const useFollowUpEditors = createHqStore<Readonly<Record<string, Editor>>>(() => ({}));

export function openEditor(conversation: ConversationKey, item: PendingInput): void {
  const draft = createDraft(item.text, item.images?.map(attachmentFromMobileImage));
  useFollowUpEditors.setState({ [item.inputId]: { conversation, draft } });
}

export const closeEditor = (inputId: string): void =>
  useFollowUpEditors.setState((editors) => withoutKey(editors, inputId), true);

/**
 * Where a follow-up has gone out or away, what was changed in it moves to the message box. Answers
 * whether an editor was closed.
 */
export function rescueEdits(conversation: ConversationKey, queuedIds: readonly string[]): boolean {
  const orphans = Object.entries(useFollowUpEditors.getState()).filter(
    ([inputId, editor]) => editor.conversation === conversation && !queuedIds.includes(inputId),
  );
  for (const [inputId, editor] of orphans) {
    if (editor.draft.getState().revision > 0) addDraft(draftFor(conversation), editor.draft);
    closeEditor(inputId);
  }
  return orphans.length > 0;
}

onRemoval((removed) => {
  for (const [inputId, { conversation }] of Object.entries(useFollowUpEditors.getState())) {
    if (conversation === removed) closeEditor(inputId);
  }
});
