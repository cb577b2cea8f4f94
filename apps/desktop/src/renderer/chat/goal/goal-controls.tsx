import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { draftOwner } from "../../chat-state/conversation-keys.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextArea } from "../../ui/field.tsx";
import { Question } from "../../ui/question.tsx";
import { commandWord } from "./goal-commands.ts";

interface GoalControlsProps {
  conversationId: string;
  goalId: string;
  objective: string;
  editable: boolean;
  pending: string | undefined;
  onEdit: (objective: string) => void;
  onClear: () => void;
}

type Mode =
  | { readonly kind: "idle" | "clearing" }
  | { readonly kind: "editing"; readonly saved?: string; readonly refusal?: string };

const FOOT = "shrink-0 border-line border-t px-3.5 py-2";
const ROW = `flex flex-wrap items-center justify-end gap-2 ${FOOT}`;

/** Edit and Clear, under a goal's details. */
export function GoalControls({
  conversationId,
  goalId,
  objective,
  editable,
  pending,
  onEdit,
  onClear,
}: GoalControlsProps) {
  const owner = draftOwner(conversationId);
  const draft = useDraft(owner, `objective ${goalId}`, objective);
  const [mode, setMode] = useState<Mode>({ kind: "idle" });
  const editButton = useRef<HTMLButtonElement>(null);
  const clearButton = useRef<HTMLButtonElement>(null);
  const isBusy = pending !== undefined;
  // The editor stays, with what was typed, until the HQ has the new objective.
  if (mode.kind === "editing" && mode.saved === objective) setMode({ kind: "idle" });

  if (mode.kind === "editing") {
    const text = draft.value.trim();
    const cancel = () => {
      draft.letGo();
      flushSync(() => setMode({ kind: "idle" }));
      focusIfLost(editButton.current);
    };
    const save = () => {
      try {
        // What the HQ refused because of another's change is saved again knowing of that.
        const saved = mode.saved === text ? text : draft.over(objective, text);
        // Exactly what is saved, so that it is over once the HQ has it.
        draft.write(saved);
        setMode({ kind: "editing", saved });
        onEdit(saved);
      } catch (changedElsewhere) {
        setMode({ kind: "editing", refusal: ipcErrorMessage(changedElsewhere) });
      }
    };
    return (
      <div key="editing" className={ROW}>
        <TextArea
          label="Objective"
          rows={3}
          grows={false}
          autoFocus
          className="w-full"
          value={draft.value}
          readOnly={isBusy}
          onChange={({ target }) => {
            setMode({ kind: "editing" });
            draft.write(target.value);
          }}
        />
        <div className="min-w-0 flex-1">
          <FailureLine>{mode.refusal}</FailureLine>
          <p className="text-ink-faint text-small">Saving pauses the goal so you can resume it.</p>
        </div>
        <Button look="quiet" size="small" disabled={isBusy} onClick={cancel}>
          Cancel
        </Button>
        <Button
          look="primary"
          size="small"
          disabled={isBusy || text === "" || text === objective}
          onClick={save}
        >
          {commandWord("Save", "edit", pending)}
        </Button>
      </div>
    );
  }
  if (mode.kind === "clearing") {
    return (
      <Question
        yes={commandWord("Clear", "clear", pending)}
        no="Keep"
        busy={isBusy}
        asker={clearButton}
        onYes={onClear}
        onNo={() => setMode({ kind: "idle" })}
        className={FOOT}
      >
        Clear this goal? The agent stops working on it.
      </Question>
    );
  }
  return (
    <div className={ROW}>
      {editable && (
        <Button
          ref={editButton}
          size="small"
          disabled={isBusy}
          onClick={() => setMode({ kind: "editing" })}
        >
          Edit
        </Button>
      )}
      <Button
        ref={clearButton}
        size="small"
        disabled={isBusy}
        onClick={() => setMode({ kind: "clearing" })}
      >
        Clear
      </Button>
    </div>
  );
}
