import { type FormEvent, type ReactNode, useId, useState } from "react";
import { flushSync } from "react-dom";
import type { RoutinePatch, RoutineRecord, RoutineSchedule } from "../../../shared/work.ts";
import { bringMadeIntoView } from "../../asking/bring-made-into-view.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { useLayOver } from "../../lib/lay-over.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";
import { RadioGroup } from "../../ui/radio-group.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { timeZoneInWords } from "../../words/time-zones.ts";
import { goneText } from "../use-open-forms.ts";
import {
  everyUnitOf,
  initialState,
  type RoutineEdit,
  type RoutineFormState,
  routineEdit,
  scheduleFieldsChanged,
  textsOf,
} from "./routine-draft.ts";
import { scheduleInWords } from "./routine-words.ts";
import { ScheduleFields } from "./schedule-fields.tsx";

/** The field of a routine's draft; null for a new one. */
export const routineDraft = (routine: RoutineRecord | null): string =>
  `routine ${routine?.id ?? "new"}`;

const DESTINATIONS = [
  { value: "main_chat", label: "Main chat" },
  { value: "new_chat_each_run", label: "A new chat each run" },
] as const;

const NOTIFICATIONS = [
  { value: "always", label: "Every run" },
  { value: "with_updates", label: "Only when there is an update" },
] as const;

interface RoutineFormProps {
  agentId: string;
  /** Null for a new one. */
  routine: RoutineRecord | null;
  timeZone: string;
  /** Deleted elsewhere while the form was open, which now only keeps what was typed. */
  isGone?: boolean;
  onClose: () => void;
}

export function RoutineForm(props: RoutineFormProps) {
  const { agentId, routine, timeZone, isGone, onClose } = props;
  // The tab reads its routines again and again; none of that reaches an open form.
  const [{ opened, localZone }] = useState({ opened: routine, localZone: timeZone });
  const initial = initialState(opened, localZone);
  const schedule = opened?.schedule;
  const zone = schedule && "timezone" in schedule ? schedule.timezone : localZone;
  const draft = useDraft(`agent:${agentId}`, routineDraft(routine), initial);
  const state = draft.value;
  const [everyUnit] = useState(everyUnitOf(state));
  const units = { zone, localZone, everyUnit };
  const layOver = useLayOver();
  const { busy, failure, run } = useWrite([state.title || "The routine", "saved"]);
  const isSaving = useWorkStore(
    ({ pending }) => pending[routine?.id ?? `create:${agentId}`] !== undefined,
  );
  // A missing field is named from the first try on, until it is filled in.
  const [isTried, setTried] = useState(false);
  // A custom schedule hides the fields: what was typed there before it was set doesn't count.
  const compared = schedule?.kind === "cron" ? state : routine && initial;
  const readEdit = () => routineEdit(state, compared, units, Date.now());
  const tried = isTried && readEdit();
  const wrong = tried && "fault" in tried ? tried : null;
  const faultId = useId();
  /** Ties the field that is wrong to the line that says so. */
  const tie = (field: keyof RoutineFormState) =>
    wrong?.field === field
      ? ({ "aria-invalid": true, "aria-describedby": faultId } as const)
      : undefined;
  const change = (fields: Partial<RoutineFormState>) => draft.write({ ...state, ...fields });

  async function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    const edit = readEdit();
    const isWrong = "fault" in edit;
    const form = event.currentTarget;
    flushSync(() => setTried(isWrong));
    if (isWrong) return form.querySelector<HTMLElement>(`[aria-describedby="${faultId}"]`)?.focus();
    if (await run(async () => draft.isEdited && save(edit), onClose)) draft.letGo();
  }
  function save({ schedule: chosen, ...texts }: RoutineEdit): Promise<void> {
    const { createRoutine, updateRoutine } = useWorkStore.getState();
    if (routine) {
      return updateRoutine(agentId, routine.id, (held) => changesOver(held, chosen), "save");
    }
    if (!chosen) throw new Error("Choose when the routine runs.");
    return bringMadeIntoView(createRoutine(agentId, { ...texts, schedule: chosen }));
  }
  /** The agent may have changed its routine while the form was open. What was left alone isn't sent. */
  function changesOver(
    now: RoutineRecord | null = routine,
    chosen?: RoutineSchedule,
  ): RoutinePatch {
    const held = textsOf(initialState(now, timeZone));
    // One schedule is a whole: parts of two would make a third, which nobody has chosen.
    const when = (one?: RoutineSchedule) => one && scheduleInWords(one, timeZone);
    // A draft may be older than the schedule that the form was opened with.
    const hasSeen = !scheduleFieldsChanged(draft.before, initial);
    const { when: _, ...texts } = layOver(
      { ...textsOf(draft.before), when: hasSeen ? when(schedule) : undefined },
      { ...textsOf(state), when: when(chosen ?? schedule) },
      { ...held, when: when(now?.schedule) },
    );
    const changes = Object.entries(texts).filter(([key, text]) => text !== Reflect.get(held, key));
    return { ...Object.fromEntries(changes), ...(chosen && { schedule: chosen }) };
  }
  const cancel = () => {
    draft.letGo();
    onClose();
  };

  return (
    <form
      ref={bringIntoView}
      aria-label={routine ? `Edit ${routine.title}` : "New routine"}
      onSubmit={submit}
      className="relative rounded-control bg-raised p-4"
    >
      {/* What is typed after sending would be left over, and pass for another routine. */}
      <fieldset disabled={busy} className="flex min-w-0 flex-col gap-4">
        <FailureNotice>{isGone && goneText("routine")}</FailureNotice>
        <TextField
          autoFocus
          compact
          label="Name"
          value={state.title}
          onChange={({ target }) => change({ title: target.value })}
          {...tie("title")}
        />
        <TextArea
          label="Instructions"
          rows={3}
          value={state.instructions}
          onChange={({ target }) => change({ instructions: target.value })}
          {...tie("instructions")}
        />
        <Choice label="When">
          {schedule?.kind === "cron" ? (
            <p>
              Custom schedule: <code className="font-mono">{schedule.cron}</code> (
              {timeZoneInWords(zone)}). The agent set it; it cannot be changed here.
            </p>
          ) : (
            <ScheduleFields state={state} {...units} tie={tie} onChange={change} />
          )}
        </Choice>
        <Choice label="Results go to">
          <RadioGroup
            inline
            label="Results go to"
            value={state.destination}
            options={DESTINATIONS}
            onChange={(destination) => change({ destination })}
          />
        </Choice>
        <Choice label="Tell me">
          <RadioGroup
            inline
            label="Tell me"
            value={state.notify}
            options={NOTIFICATIONS}
            onChange={(notify) => change({ notify })}
          />
        </Choice>
        <FailureLine id={faultId}>{wrong?.fault ?? failure}</FailureLine>
        <div className="flex justify-end gap-2">
          <Button disabled={isSaving} onClick={cancel}>
            Cancel
          </Button>
          {!isGone && (
            <Button type="submit" look="primary" busy={isSaving}>
              {isSaving ? "Saving…" : routine ? "Save routine" : "Create routine"}
            </Button>
          )}
        </div>
      </fieldset>
    </form>
  );
}

const Choice = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1.5">
    <p className={LABEL_CLASS}>{label}</p>
    {children}
  </div>
);
