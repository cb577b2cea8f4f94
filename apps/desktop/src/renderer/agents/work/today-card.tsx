import { useNavigate } from "@tanstack/react-router";
import { type FormEvent, useEffect, useRef, useState } from "react";
import type { AutonomyStatus } from "../../../shared/work.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { useLayOver } from "../../lib/lay-over.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { cx } from "../../ui/cx.ts";
import { Field, inputClass } from "../../ui/field.tsx";
import { useProposal } from "../../ui/name-field.tsx";
import { Meter } from "../../ui/progress.tsx";
import { typedNumber } from "../../words/typed.ts";
import { limitDraft, limitDraftError, limitUnit, todayInWords } from "./limit-words.ts";
import type { WorkView } from "./work-view.ts";

interface TodayCardProps {
  view: WorkView;
  status: AutonomyStatus;
  /** A link has asked for the editor. */
  startEditing: boolean;
}

export function TodayCard({ view, status, startEditing }: TodayCardProps) {
  const [isEditing, setEditing] = useState(false);
  const navigate = useNavigate({ from: "/agents/$id" });
  useEffect(() => {
    if (!startEditing) return;
    setEditing(true);
    // Left in the address, the wish would open the editor again at each return.
    navigate({ search: { tab: "work" }, replace: true });
  }, [startEditing, navigate]);
  const editButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(isEditing, editButton);
  const { amount, detail, fraction } = todayInWords(status, view.timeZone);

  const edit = (
    <Button ref={editButton} size="small" onClick={() => setEditing(true)}>
      Edit limit
    </Button>
  );
  return (
    <TitledCard title="Today" actions={!isEditing && edit}>
      <div className="flex flex-col gap-2">
        <p className="relative flex flex-wrap justify-between gap-x-4 text-ink-muted">
          <span>
            <strong className="font-semibold text-ink">{amount}</strong> for unattended work
          </span>
          {status.limitReached && (
            <span className="font-medium text-warn">
              <span className="sr-only">. </span>
              Limit reached
            </span>
          )}
        </p>
        <Meter
          label="Unattended work today"
          share={fraction}
          valueText={amount}
          tone={status.limitReached ? "warn" : "accent"}
        />
        <p className="text-ink-faint text-small">{detail}</p>
      </div>
      {isEditing && (
        <LimitEditor agentId={view.agentId} status={status} onClose={() => setEditing(false)} />
      )}
    </TitledCard>
  );
}

function LimitEditor(props: { agentId: string; status: AutonomyStatus; onClose: () => void }) {
  const { agentId, status, onClose } = props;
  // Usage that comes in meanwhile must not turn the typed dollars into tokens.
  const [byTokens] = useState(limitUnit(status) === "tokens");
  const [initial] = useState(limitDraft(status, byTokens));
  const [draft, setDraft] = useState(initial);
  const { failure, run, clear } = useWrite(["The daily limit", "saved"]);
  const isSaving = useWorkStore(({ pending }) => pending[`limit:${agentId}`] !== undefined);
  const layOver = useLayOver();
  const draftError = limitDraftError(draft, byTokens);
  const field = useProposal(initial);
  useFocusAfter(isSaving, field);

  function save(event: FormEvent) {
    event.preventDefault();
    // Untouched, it isn't to undo what was stored elsewhere since.
    if (draft === initial) return onClose();
    const patchFor = (held: AutonomyStatus | null) => {
      const now = held ? limitDraft(held, byTokens) : initial;
      const limit = typedNumber(layOver(initial, draft, now));
      return byTokens ? { dailyLimitTokens: limit } : { dailyLimitUsd: limit };
    };
    run(() => useWorkStore.getState().setLimit(agentId, patchFor), onClose);
  }

  return (
    <form noValidate onSubmit={save} className="border-line border-t pt-3">
      <Field
        label={byTokens ? "Daily limit (tokens)" : "Daily limit (USD)"}
        error={draftError ?? failure}
      >
        {(control) => (
          <div className="flex gap-2">
            <input
              {...control}
              ref={field}
              // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
              autoFocus
              inputMode="decimal"
              autoComplete="off"
              // What is typed during the save would go with the editor.
              readOnly={isSaving}
              value={draft}
              onChange={({ target }) => {
                setDraft(target.value);
                clear();
              }}
              className={cx(inputClass, "h-8 max-w-36 text-ui tabular-nums")}
            />
            <Button type="submit" look="primary" busy={isSaving} disabled={draftError !== null}>
              {isSaving ? "Saving…" : "Save"}
            </Button>
            <Button look="quiet" disabled={isSaving} onClick={onClose}>
              Cancel
            </Button>
          </div>
        )}
      </Field>
    </form>
  );
}
