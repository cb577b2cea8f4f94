import type { RoutineRecord } from "../../../shared/work.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { wakeInWords } from "../../lib/times.ts";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { useChatTitle } from "../use-chat-title.ts";
import { dotted, wakeUpNote } from "./routine-words.ts";
import type { WorkView } from "./work-view.ts";

export function WakeUpsCard(props: { view: WorkView; wakeUps: readonly RoutineRecord[] }) {
  const { view, wakeUps } = props;
  const { failure, run } = useWrite("The wake-up could not be cancelled");
  const cancel = (id: string) => run(() => useWorkStore.getState().deleteRoutine(view.agentId, id));
  return (
    <TitledCard title="Wake-ups">
      <ul className="flex flex-col gap-3">
        {wakeUps.map((wakeUp) => (
          <WakeUp key={wakeUp.id} view={view} wakeUp={wakeUp} onCancel={() => cancel(wakeUp.id)} />
        ))}
      </ul>
      <FailureLine>{failure}</FailureLine>
    </TitledCard>
  );
}

function WakeUp(props: { view: WorkView; wakeUp: RoutineRecord; onCancel: () => void }) {
  const { agentName, now, timeZone } = props.view;
  const { id, title, conversationId, createdBy, nextRunAt, schedule } = props.wakeUp;
  const pending = useWorkStore((store) => store.pending[id]);
  const chatTitle = useChatTitle(conversationId) || "A chat";
  const time = nextRunAt ?? (schedule.kind === "once" ? schedule.at : null);
  const setBy = `set by ${createdBy === "agent" ? agentName : "you"}`;
  return (
    <li className="flex items-center gap-4">
      <div className="wrap-anywhere min-w-0 flex-1">
        <p className="font-medium">{wakeUpNote(title)}</p>
        <p className="text-ink-muted text-small">
          {dotted(chatTitle, setBy, time && wakeInWords(time, now, timeZone))}
        </p>
      </div>
      <Button size="small" disabled={pending !== undefined} onClick={props.onCancel}>
        {pending === "delete" ? "Cancelling…" : "Cancel"}
      </Button>
    </li>
  );
}
