/*
 * Translates the swarm settings between the saved configuration and the text fields of their card.
 * A draft keeps each cap as typed, so half-finished input survives, and numbers are checked only
 * when the patch is built.
 */
import type { AgentConfig } from "../../../shared/agents.ts";
import { subagentsEnabledFor } from "../../hq-state/agents-store.ts";
import { commaList } from "../../lib/comma-list.ts";
import { typedNumber } from "../../lib/typed.ts";

export const SWARM_CAPS = [
  { cap: "maxConcurrentWorkers", label: "Max concurrent workers" },
  { cap: "maxWorkersPerRun", label: "Max workers per run" },
  { cap: "maxSteersPerWorker", label: "Max steers per worker" },
  { cap: "maxRunSeconds", label: "Max run seconds" },
] as const;

/** The fields of the swarm's card, as they are typed. */
export interface SwarmDraft {
  readonly enabled: boolean;
  readonly caps: Readonly<Record<string, string>>;
  readonly allowedModels: string;
}

export function swarmDraft(config: AgentConfig): SwarmDraft {
  const { swarm = {} } = config;
  // A cap that is not set becomes an empty text, which the patch leaves out again.
  return {
    enabled: subagentsEnabledFor(config),
    caps: Object.fromEntries(SWARM_CAPS.map(({ cap }) => [cap, String(swarm[cap] ?? "")])),
    allowedModels: Array.isArray(swarm.allowedModels) ? swarm.allowedModels.join(", ") : "",
  };
}

export function parsePositiveInt(text: string): number | null {
  const value = typedNumber(text);
  // Zero, negative numbers, fractions and NaN all give null: "12" is 12, "0" is null.
  return Number.isInteger(value) && value > 0 ? value : null;
}

/** A cap that is no whole number above 0 is left out, and so left to the HQ. */
export function swarmPatch(draft: SwarmDraft, { subagents }: AgentConfig): AgentConfig {
  const caps = Object.entries(draft.caps)
    .map(([cap, text]) => [cap, parsePositiveInt(text)] as const)
    .filter(([, value]) => value !== null);
  const allowedModels = commaList(draft.allowedModels);
  // The swarm is built from the draft alone, so a cleared cap disappears from it. The other keys
  // of the sub-agents are carried over, or saving would lose them.
  return {
    swarm: { ...Object.fromEntries(caps), ...(allowedModels.length > 0 && { allowedModels }) },
    subagents: { ...subagents, enabled: draft.enabled },
  };
}
