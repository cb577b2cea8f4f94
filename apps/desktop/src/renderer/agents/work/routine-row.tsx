import { Ellipsis, Pencil, Play, Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { RoutineRecord } from "../../../shared/work.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useHasDraft } from "../../drafts/drafts.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { DropdownMenu, type MenuEntry } from "../../ui/menu.tsx";
import { Question } from "../../ui/question.tsx";
import { Switch } from "../../ui/switch.tsx";
import { dotted } from "../../words/dotted.ts";
import { whenInWords } from "../../words/times.ts";
import { NotSaved } from "../not-saved.tsx";
import type { OpenForm } from "../use-open-forms.ts";
import { RoutineForm, routineDraft } from "./routine-form.tsx";
import {
  deliveryInWords,
  isUndone,
  lastRunInWords,
  routineNotes,
  scheduleInWords,
} from "./routine-words.ts";
import type { WorkView } from "./work-view.ts";

interface RoutineRowProps {
  view: WorkView;
  routine: RoutineRecord;
  form: OpenForm;
}

export function RoutineRow({ view, routine, form }: RoutineRowProps) {
  const { agentId } = view;
  const { id, title, state } = routine;
  const { updateRoutine, runRoutine, deleteRoutine } = useWorkStore.getState();
  const pending = useWorkStore((store) => store.pending[id]);
  const [isDeleting, setDeleting] = useState(false);
  const { failure, run } = useWrite([title, "changed"]);
  const isBusy = pending !== undefined;
  const isLive = state === "active" || state === "paused";
  const hasDraft = useHasDraft(`agent:${agentId}`, routineDraft(routine));

  const toggle = useRef<HTMLButtonElement>(null);
  const more = useRef<HTMLButtonElement>(null);
  useFocusAfter(pending === "pause" || pending === "resume", toggle);
  useFocusAfter(form.isOpen || isBusy, more);

  const turn = (on: boolean) =>
    run(() =>
      updateRoutine(agentId, id, { state: on ? "active" : "paused" }, on ? "resume" : "pause"),
    );
  const remove = () => {
    // The menu's button gets the focus back now: once the deletion runs, that button is off.
    flushSync(() => setDeleting(false));
    run(() => deleteRoutine(agentId, id));
  };

  if (form.isOpen) {
    return (
      <RoutineForm
        agentId={agentId}
        routine={routine}
        timeZone={view.timeZone}
        isGone={form.isGone}
        onClose={() => form.setOpen(false)}
      />
    );
  }

  const start = () => run(() => runRoutine(agentId, id));
  const edit = { label: "Edit", icon: <Pencil />, onSelect: () => form.setOpen(true) };
  const entries: MenuEntry[] = [
    ...(isLive ? [{ label: "Run now", icon: <Play />, onSelect: start }] : []),
    // It may have ended while something typed was waiting in its form.
    ...(isLive || hasDraft ? [edit] : []),
    { label: "Delete", icon: <Trash2 />, danger: true, onSelect: () => setDeleting(true) },
  ];
  return (
    <>
      <div className="relative flex items-center gap-3">
        <RoutineSummary view={view} routine={routine} />
        {isUndone(routine) ? (
          <Button size="small" disabled={isBusy} onClick={start}>
            Run now
          </Button>
        ) : (
          <div className="w-9 shrink-0">
            {isLive && (
              <Switch
                ref={toggle}
                label={title}
                checked={state === "active"}
                disabled={isBusy}
                onChange={turn}
              />
            )}
          </div>
        )}
        <DropdownMenu label={`${title} actions`} entries={entries}>
          <IconButton ref={more} label={`More for ${title}`} tooltip={null} disabled={isBusy}>
            <Ellipsis />
          </IconButton>
        </DropdownMenu>
      </div>
      {pending === "run" && (
        <p role="status" className="text-ink-muted text-small">
          Starting a run…
        </p>
      )}
      {isDeleting && (
        <Question
          yes="Delete"
          no="Keep"
          asker={more}
          onYes={remove}
          onNo={() => setDeleting(false)}
          className="rounded-control bg-raised px-3 py-2"
        >
          Delete {title}? Its past runs stay in the chats.
        </Question>
      )}
      <FailureLine>{failure}</FailureLine>
    </>
  );
}

function RoutineSummary(props: Pick<RoutineRowProps, "view" | "routine">) {
  const { routine } = props;
  const { agentId, agentName, isOn, now, timeZone } = props.view;
  const { title, schedule, state, nextRunAt } = routine;
  const lastRun = lastRunInWords(routine.lastRun, now, timeZone);
  return (
    <div className="flex min-w-0 flex-1 @2xl:flex-row flex-col @2xl:items-center gap-x-6 text-small">
      <div className="wrap-anywhere min-w-0 flex-1">
        <p className="flex flex-wrap items-baseline gap-x-2">
          <span className="font-medium text-ui">{title}</span>
          <NotSaved agentId={agentId} field={routineDraft(routine)} />
          <span className="text-ink-faint">
            {dotted(...routineNotes(routine, agentName, now, timeZone))}
          </span>
        </p>
        <p className="text-ink-muted">
          {dotted(scheduleInWords(schedule, timeZone, now), deliveryInWords(routine))}
        </p>
      </div>
      <div className="@2xl:max-w-2/5 @2xl:text-right text-ink-faint tabular-nums">
        {isOn && state === "active" && nextRunAt && (
          <p>Next {whenInWords(nextRunAt, now, timeZone)}</p>
        )}
        {state === "paused" && !isUndone(routine) && <p>Paused</p>}
        {lastRun && (
          <p title={lastRun} className="truncate">
            {lastRun}
          </p>
        )}
      </div>
    </div>
  );
}
