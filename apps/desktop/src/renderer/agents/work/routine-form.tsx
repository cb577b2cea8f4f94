import { type FormEvent, type ReactNode, useState } from "react";
import type { RoutineRecord, RoutineSchedule } from "../../../shared/work.ts";
import { useDraft } from "../../hq-state/drafts.ts";
import { bringIntoView } from "../../lib/bring-into-view.ts";
import { useLayOver } from "../../lib/lay-over.ts";
import { timeZoneInWords } from "../../lib/time-zones.ts";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { TextArea, TextField } from "../../ui/field.tsx";
import { RadioGroup } from "../../ui/radio-group.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { goneText } from "../use-open-forms.ts";
import {
  changesOf,
  everyUnitOf,
  initialState,
  type RoutineEdit,
  type RoutineFormState,
  routineEdit,
  scheduleFieldsChanged,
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
  pending: boolean;
  /** Deleted elsewhere while the form was open, which now only keeps what was typed. */
  isGone?: boolean;
  /** `changesFor` gives the part that the user has touched, over what the HQ holds by then. */
  onSubmit: (
    edit: RoutineEdit,
    changesFor: (held: RoutineRecord | undefined) => Partial<RoutineEdit>,
  ) => Promise<void>;
  /** Not for a form that was left meanwhile: another may stand in its place by now. */
  onSaved: () => void;
  onCancel: () => void;
}

export function RoutineForm(props: RoutineFormProps) {
  const { agentId, routine, timeZone, pending, isGone, onSubmit, onSaved, onCancel } = props;
  // The tab reads its routines again and again; none of that reaches an open form.
  const [{ initial, schedule, zones }] = useState(() => ({
    initial: initialState(routine, timeZone),
    schedule: routine?.schedule,
    zones: {
      zone: routine && "timezone" in routine.schedule ? routine.schedule.timezone : timeZone,
      localZone: timeZone,
    },
  }));
  const draft = useDraft(`agent:${agentId}`, routineDraft(routine), initial);
  const state = draft.value;
  const [everyUnit] = useState(everyUnitOf(state));
  const units = { ...zones, everyUnit };
  const layOver = useLayOver();
  const { failure, run } = useWrite(`${state.title || "The routine"} could not be saved`);
  // What is missing is said once it was missed, and no longer than it is.
  const [isTried, setTried] = useState(false);
  const readEdit = () => routineEdit(state, routine && initial, units, Date.now());
  const fault = isTried && readEdit();
  const change = (fields: Partial<RoutineFormState>) => draft.write({ ...state, ...fields });

  async function submit(event: FormEvent) {
    event.preventDefault();
    const edit = readEdit();
    setTried(typeof edit === "string");
    if (typeof edit === "string") return;
    const save = () => onSubmit(edit, (held) => changesOver(edit, held));
    if (await run(async () => draft.isEdited && save(), onSaved)) draft.letGo();
  }
  /** One schedule is a whole: parts of two would make a third, which nobody has chosen. */
  const asAsked = (
    { title, instructions, destination, notify }: RoutineFormState,
    schedule: RoutineSchedule | undefined,
  ) => ({
    title,
    instructions,
    destination,
    notify,
    when: schedule && scheduleInWords(schedule, timeZone),
  });
  /** The agent may have changed its routine while the form was open. */
  function changesOver({ schedule: chosen }: RoutineEdit, now: RoutineRecord | null = routine) {
    const held = initialState(now, timeZone);
    // A draft may be older than the schedule that the form was opened with.
    const hasSeen = !scheduleFieldsChanged(draft.before, initial);
    const merged = layOver(
      asAsked(draft.before, hasSeen ? schedule : undefined),
      asAsked(state, chosen ?? schedule),
      asAsked(held, now?.schedule),
    );
    const edit = routineEdit({ ...held, ...merged }, held, units, Date.now());
    if (typeof edit === "string") throw new Error(edit);
    return { ...changesOf(edit, held), ...(chosen && { schedule: chosen }) };
  }
  const cancel = () => {
    draft.letGo();
    onCancel();
  };

  return (
    <form
      ref={bringIntoView}
      aria-label={routine ? `Edit ${routine.title}` : "New routine"}
      onSubmit={submit}
      className="relative flex scroll-my-4 flex-col gap-4 rounded-control bg-raised p-4"
    >
      <FailureNotice>{isGone && goneText("routine")}</FailureNotice>
      <TextField
        autoFocus
        compact
        label="Name"
        value={state.title}
        onChange={({ target }) => change({ title: target.value })}
      />
      <TextArea
        label="Instructions"
        rows={3}
        value={state.instructions}
        onChange={({ target }) => change({ instructions: target.value })}
      />
      <Choice label="When">
        {schedule?.kind === "cron" ? (
          <p>
            Custom schedule: <code className="font-mono">{schedule.cron}</code> (
            {timeZoneInWords(zones.zone)}). The agent set it; it cannot be changed here.
          </p>
        ) : (
          <ScheduleFields state={state} {...units} onChange={change} />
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
      <FailureLine>{typeof fault === "string" ? fault : failure}</FailureLine>
      <div className="flex gap-2">
        {!isGone && (
          <Button type="submit" look="primary" busy={pending}>
            {pending ? "Saving…" : routine ? "Save routine" : "Create routine"}
          </Button>
        )}
        <Button look="quiet" disabled={pending} onClick={cancel}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

const Choice = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1.5">
    <p className={LABEL_CLASS}>{label}</p>
    {children}
  </div>
);
