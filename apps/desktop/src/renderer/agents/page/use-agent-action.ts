import { useState } from "react";
import { useWrite } from "../../asking/use-write.ts";

type AgentAction = "enable" | "disable" | "remove" | "rename";

export type HeaderAction = ReturnType<typeof useAgentAction>;

/** The header of an agent's page runs one action at a time, and has one line for its failure. */
export function useAgentAction(agent: string) {
  const [running, setRunning] = useState<AgentAction | null>(null);
  const { busy, failure, run, clear } = useWrite(agent);
  return {
    running: busy ? running : null,
    error: failure,
    clearError: clear,
    /** Whether it succeeded; else the reason stands in `error`. */
    run(verb: AgentAction, work: () => Promise<void>): Promise<boolean> {
      setRunning(verb);
      return run(work, undefined, `Could not ${verb} the agent.`);
    },
  };
}
