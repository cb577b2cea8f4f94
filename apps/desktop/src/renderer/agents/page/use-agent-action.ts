import { useState } from "react";
import { useRefusal } from "../../asking/use-refusal.ts";
import { type AgentAction, actionFailure } from "../agent-status.ts";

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
  const [error, setError, follow] = useRefusal(agent);
  return {
    running,
    error,
    clearError: () => setError(null),
    async run(verb, work) {
      setRunning(verb);
      const isDone = await follow(work(), (failure) => actionFailure(verb, failure));
      setRunning(null);
      return isDone;
    },
  };
}
