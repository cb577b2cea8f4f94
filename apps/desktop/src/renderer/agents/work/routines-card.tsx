import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { RoutineRecord } from "../../../shared/work.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { isRoutineFor } from "../../hq-state/work-store.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { dotted } from "../../words/dotted.ts";
import { NotSaved } from "../not-saved.tsx";
import { useOpenForms } from "../use-open-forms.ts";
import { everyUnitOf, initialState, routineEdit } from "./routine-draft.ts";
import { RoutineForm, routineDraft } from "./routine-form.tsx";
import { RoutineRow } from "./routine-row.tsx";
import { isUndone } from "./routine-words.ts";
import type { WorkView } from "./work-view.ts";

/**
 * After a reload in the middle of a creation the draft is back, although the HQ has made its routine.
 * It then goes, so that the button doesn't call it "Not saved".
 */
function useEndOfMadeDraft(
  { agentId, timeZone: zone }: WorkView,
  routines: readonly RoutineRecord[],
  isOpen: boolean,
): void {
  const draft = useDraft(`agent:${agentId}`, routineDraft(null), initialState(null, zone));
  useEffect(() => {
    if (isOpen || !draft.isEdited) return;
    const units = { zone, localZone: zone, everyUnit: everyUnitOf(draft.value) };
    const typed = routineEdit(draft.value, null, units, Date.now());
    if ("fault" in typed) return;
    if (routines.some((routine) => isRoutineFor(typed, routine))) draft.letGo();
  });
}

export function RoutinesCard(props: { view: WorkView; routines: readonly RoutineRecord[] }) {
  const { view, routines } = props;
  const [isAdding, setAdding] = useState(false);
  const rows = useOpenForms(routines, ({ id }) => id);
  const newButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(isAdding, newButton);
  useEndOfMadeDraft(view, routines, isAdding);

  const count = (wanted: RoutineRecord["state"]) =>
    routines.filter((routine) => routine.state === wanted && !isUndone(routine)).length;
  const title = (
    <>
      Routines{" "}
      <span className="ml-1 font-normal text-ink-faint">
        {dotted(`${count("active")} active`, count("paused") > 0 && `${count("paused")} paused`)}
      </span>
    </>
  );
  const add = (
    <Button ref={newButton} size="small" onClick={() => setAdding(true)}>
      <Plus />
      New routine
      <NotSaved agentId={view.agentId} field={routineDraft(null)} />
    </Button>
  );
  return (
    <TitledCard title={title} actions={!isAdding && add}>
      {isAdding && (
        <RoutineForm
          agentId={view.agentId}
          routine={null}
          timeZone={view.timeZone}
          onClose={() => setAdding(false)}
        />
      )}
      {!isAdding && rows.length === 0 && (
        <p className="text-ink-muted">
          No routines. A routine runs the agent on a schedule, for example a morning brief.
        </p>
      )}
      <ul className="divide-y divide-line empty:hidden">
        {rows.map(([routine, form]) => (
          <li key={routine.id} className="flex flex-col gap-2 py-3 first:pt-0 last:pb-0">
            <RoutineRow view={view} routine={routine} form={form} />
          </li>
        ))}
      </ul>
    </TitledCard>
  );
}
