import { AgentsReadFailure } from "../../../agent-parts/agents-read-failure.tsx";
import { isActiveAgent, useAgentsStore } from "../../../hq-state/agents-store.ts";
import { choiceClass } from "../../../ui/choice.ts";
import { cx } from "../../../ui/cx.ts";
import { Notice } from "../../../ui/notice.tsx";
import { Reading } from "../../../ui/read-state.tsx";

interface AgentChoiceProps {
  chosen: string | null;
  /** The chosen agent was stopped or removed since. */
  hasLost: boolean;
  onChoose: (agentId: string) => void;
}

export function AgentChoice({ chosen, hasLost, onChoose }: AgentChoiceProps) {
  const { agents, loading, error } = useAgentsStore();
  const offered = agents.filter(isActiveAgent);
  if (offered.length === 0 && error === null) {
    return loading ? (
      <Reading>Loading…</Reading>
    ) : (
      <Notice>No agents are running. Deploy an agent first, then come back here.</Notice>
    );
  }
  return (
    // However many there are, the way on stays in sight.
    <div className="-my-1 -mr-4 -ml-1 flex max-h-[50vh] flex-col gap-2 overflow-y-auto py-1 pr-1.5 pl-1 [scrollbar-gutter:stable]">
      <AgentsReadFailure text="Could not load the agents." />
      {hasLost && (
        <Notice tone="warn" role="alert">
          The agent you chose was disabled or removed. Choose another one.
        </Notice>
      )}
      {offered.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === chosen}
          className={cx(choiceClass, "shrink-0 truncate px-4 py-2.5 font-medium")}
          onClick={() => onChoose(id)}
        >
          {name}
        </button>
      ))}
    </div>
  );
}
