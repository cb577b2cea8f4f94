import { useState } from "react";
import { useWrite } from "../../asking/use-write.ts";

type AgentAction = "enable" | "disable" | "remove" | "rename";

export interface HeaderAction {
  readonly running: AgentAction | null;
  readonly error: string | null;
  /** Whether it succeeded; else the reason stands in `error`. */
  run(verb: AgentAction, work: () => Promise<void>): Promise<boolean>;
  clearError(): void;
}

/** The header of an agent's page runs one action at a time, and has one line for its failure. */
export function useAgentAction(agent: string): HeaderAction {
  const [running, setRunning] = useState<AgentAction | null>(null);
  const { busy, failure, run, clear } = useWrite(agent);
  return {
    running: busy ? running : null,
    error: failure,
    clearError: clear,
    run(verb, work) {
      setRunning(verb);
      return run(work, undefined, `Could not ${verb} the agent.`);
    },
  };
}
