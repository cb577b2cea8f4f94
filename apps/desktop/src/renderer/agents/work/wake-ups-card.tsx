import type { RoutineRecord } from "../../../shared/work.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useChatsAtHand } from "../../chat-state/use-chats-at-hand.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { dotted } from "../../words/dotted.ts";
import { wakeInWords } from "../../words/times.ts";
import { useChatTitle } from "../use-chat-title.ts";
import { lastRunInWords, wakeUpNote } from "./routine-words.ts";
import type { WorkView } from "./work-view.ts";

export function WakeUpsCard(props: { view: WorkView; wakeUps: readonly RoutineRecord[] }) {
  useChatsAtHand(props.wakeUps.map(({ conversationId }) => conversationId));
  return (
    <TitledCard title="Wake-ups">
      <ul className="flex flex-col gap-3">
        {props.wakeUps.map((wakeUp) => (
          <WakeUp key={wakeUp.id} view={props.view} wakeUp={wakeUp} />
        ))}
      </ul>
    </TitledCard>
  );
}

function WakeUp({ view, wakeUp }: { view: WorkView; wakeUp: RoutineRecord }) {
  const { agentId, agentName, isOn, now, timeZone } = view;
  const { id, title, conversationId, createdBy, state, nextRunAt, schedule, lastRun } = wakeUp;
  const pending = useWorkStore((store) => store.pending[id]);
  const { failure, run } = useWrite(["The wake-up", "changed"]);
  const { runRoutine, deleteRoutine } = useWorkStore.getState();
  const chatTitle = useChatTitle(conversationId) || "A chat";
  const time = nextRunAt ?? (schedule.kind === "once" ? schedule.at : null);
  const setBy = `set by ${createdBy === "agent" ? agentName : "you"}`;
  // One that has come due waits, runs, has failed or was skipped.
  const when =
    lastRunInWords(lastRun, now, timeZone) ?? (isOn && time && wakeInWords(time, now, timeZone));
  return (
    <li className="flex items-center gap-4">
      <div className="wrap-anywhere min-w-0 flex-1">
        <p className="font-medium">{wakeUpNote(title)}</p>
        <p className="text-ink-muted text-small">{dotted(chatTitle, setBy, when)}</p>
        <FailureLine>{failure}</FailureLine>
      </div>
      {state === "paused" && (
        <Button
          size="small"
          disabled={pending !== undefined}
          onClick={() => run(() => runRoutine(agentId, id))}
        >
          {pending === "run" ? "Starting a run…" : "Run now"}
        </Button>
      )}
      <Button
        size="small"
        disabled={pending !== undefined}
        onClick={() => run(() => deleteRoutine(agentId, id))}
      >
        {pending === "delete" ? "Cancelling…" : "Cancel"}
      </Button>
    </li>
  );
}
