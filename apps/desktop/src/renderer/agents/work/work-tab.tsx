import { useEffect, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { whileSeen } from "../../asking/while-seen.ts";
import { isActiveAgent } from "../../hq-state/agents-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { api } from "../../lib/api.ts";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { localTimeZone } from "../../words/time-zones.ts";
import { GoalsCard } from "./goals-card.tsx";
import { RoutinesCard } from "./routines-card.tsx";
import { TodayCard } from "./today-card.tsx";
import { WakeUpsCard } from "./wake-ups-card.tsx";

const REFRESH_MS = 30_000;

interface WorkTabProps {
  agent: AgentRecord;
  editLimit: boolean;
}

/** What an agent does without the user in the chat. */
export function WorkTab({ agent, editLimit }: WorkTabProps) {
  const { id: agentId, name: agentName } = agent;
  const work = useWorkStore(({ byAgent }) => byAgent[agentId]);
  const error = useWorkStore(({ errors }) => errors[agentId]);
  const load = useWorkStore((store) => store.load);
  const [now, setNow] = useState(Date.now);

  useEffect(() => {
    const refresh = () => {
      setNow(Date.now());
      load(agentId);
    };
    refresh();
    const stopReading = whileSeen(refresh, REFRESH_MS);
    // After a night's sleep, tomorrow is today.
    const stopOpenings = api.onGatewayEventsOpened(refresh);
    return () => {
      stopReading();
      stopOpenings();
    };
  }, [load, agentId]);

  const failure = error && <ReadFailure onRetry={() => load(agentId)}>{error}</ReadFailure>;
  if (!work) return failure || <Reading>Loading…</Reading>;

  // Asked each time: the computer may have travelled.
  const timeZone = localTimeZone();
  const view = { agentId, agentName, isOn: isActiveAgent(agent), now, timeZone };
  const routines = work.routines.filter(({ purpose }) => purpose === "routine");
  const wakeUps = work.routines.filter(
    ({ purpose, state }) => purpose === "wake" && (state === "active" || state === "paused"),
  );
  return (
    <>
      {failure}
      {work.autonomy && <TodayCard view={view} status={work.autonomy} startEditing={editLimit} />}
      <GoalsCard view={view} goals={work.goals} />
      <RoutinesCard view={view} routines={routines} />
      {wakeUps.length > 0 && <WakeUpsCard view={view} wakeUps={wakeUps} />}
    </>
  );
}
