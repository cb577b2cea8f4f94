import { Pencil, Sparkles, Trash2 } from "lucide-react";
import { useRef } from "react";
import { flushSync } from "react-dom";
import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { useLayOver } from "../../lib/lay-over.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { type DraftStore, sendDraft } from "../composer/draft.ts";
import { Thumbnails } from "../composer/thumbnails.tsx";
import { FollowUpEditor } from "./follow-up-editor.tsx";
import { closeEditor, editorKey, openEditor, useFollowUpEditors } from "./follow-up-editors.ts";

interface FollowUpRowProps {
  item: PendingInput;
  /** "position 1 of 3": it tells the controls of one row from those of the others. */
  position: string;
  conversation: ConversationKey;
  /** What the last change failed for; null as the next one begins. */
  report: (failure: unknown) => void;
}

export function FollowUpRow({ item, position, conversation, report }: FollowUpRowProps) {
  const { inputId, revision, state } = item;
  const editor = editorKey(conversation, inputId);
  const draft = useFollowUpEditors((editors) => editors[editor]?.draft);
  const [isRemoving, runRemoval] = useUnderWay(`removal ${editor}`);
  const [isSaving, runSave] = useUnderWay(`saving ${editor}`);
  const row = useRef<HTMLLIElement>(null);
  const layOver = useLayOver();
  /** What is written while an edit is saved is a change of that. */
  const lastSaved = useRef<string>(null);

  const begin = (run: typeof runSave, change: () => Promise<void>) => {
    report(null);
    run(() => change().catch(report));
  };
  const remove = () => {
    const next = row.current?.nextElementSibling;
    begin(runRemoval, async () => {
      await useChatStore.getState().removeFollowUp(conversation, inputId, revision);
      focusIfLost(editButton(next));
    });
  };
  const edit = () => {
    report(null);
    flushSync(() => openEditor(conversation, item));
    // Not in the editor itself: one that opens with its chat must not take the keyboard from another field.
    row.current?.querySelector("textarea")?.focus();
  };
  const close = () => {
    lastSaved.current = null;
    flushSync(() => closeEditor(editor));
    focusIfLost(editButton(row.current));
  };
  const save = (draft: DraftStore) =>
    begin(runSave, async () => {
      const { editFollowUp } = useChatStore.getState();
      const before = lastSaved.current ?? draft.getInitialState().text;
      const isUnchanged = await sendDraft(draft, async ({ text, images }) => {
        const merged = layOver(before, text, item.text);
        await editFollowUp(conversation, inputId, revision, merged, images);
        lastSaved.current = text;
      });
      // What was written meanwhile stays open, to be saved over this.
      if (isUnchanged) close();
    });

  return (
    <li
      ref={row}
      aria-label={`${item.routedBy === "auto" ? "Auto-queued Follow Up" : "Follow Up"}, ${position}`}
      className="flex items-start gap-2 px-3.5 py-2"
    >
      {draft && state === "queued" ? (
        <FollowUpEditor
          draft={draft}
          position={position}
          isSaving={isSaving}
          onSave={() => save(draft)}
          onCancel={close}
        />
      ) : (
        <>
          <FollowUpContent item={item} />
          {state === "delivering" ? (
            <span className="shrink-0 py-0.5 text-ink-muted text-small">Delivering…</span>
          ) : (
            <div className="-my-0.5 -mr-2.5 flex shrink-0">
              <IconButton
                data-edit
                label={`Edit Follow Up, ${position}`}
                tooltip="Edit"
                disabled={isRemoving}
                onClick={edit}
              >
                <Pencil />
              </IconButton>
              <IconButton
                label={`Remove Follow Up, ${position}`}
                tooltip="Remove"
                disabled={isRemoving}
                onClick={remove}
              >
                <Trash2 />
              </IconButton>
            </div>
          )}
        </>
      )}
    </li>
  );
}

function FollowUpContent({ item: { text, images = [], routedBy } }: { item: PendingInput }) {
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5 py-0.5">
      {routedBy === "auto" && (
        <span className={`${LABEL_CLASS} flex items-center gap-1`}>
          <Sparkles className="size-3" aria-hidden="true" />
          Auto-queued
        </span>
      )}
      {text && (
        <p dir="auto" className="wrap-anywhere">
          {text}
        </p>
      )}
      <Thumbnails images={images} name="Follow Up attachment" />
    </div>
  );
}

const editButton = (row: Element | null | undefined): HTMLElement | null =>
  row?.isConnected ? row.querySelector<HTMLElement>("[data-edit]:not(:disabled)") : null;
