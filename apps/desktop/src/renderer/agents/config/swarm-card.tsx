import type { AgentConfig } from "../../../shared/agents.ts";
import { subagentsEnabledFor } from "../../hq-state/agents-store.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import { TextField } from "../../ui/field.tsx";
import { commaList } from "../../words/comma-list.ts";
import { typedNumber } from "../../words/typed.ts";
import type { CardPlace } from "./card-place.ts";
import { CardNote, DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

const SWARM_CAPS = [
  { cap: "maxConcurrentWorkers", label: "Max concurrent workers" },
  { cap: "maxWorkersPerRun", label: "Max workers per run" },
  { cap: "maxSteersPerWorker", label: "Max steers per worker" },
  { cap: "maxRunSeconds", label: "Max run seconds" },
] as const;

/** The fields of the swarm's card, as they are typed. */
interface SwarmDraft {
  readonly enabled: boolean;
  readonly caps: Readonly<Record<string, string>>;
  readonly allowedModels: string;
}

export function SwarmCard({ place }: { place: CardPlace }) {
  const card = useCardDraft(place, "swarm", swarmDraft, { summarisesDraft: true });
  const { enabled, caps, allowedModels } = card.draft;
  const change = (patch: Partial<SwarmDraft>) => card.edit({ ...card.draft, ...patch });
  return (
    <DraftCard
      card={card}
      title="Swarm"
      summary={enabled ? "Enabled — agent can spawn workers" : "Disabled"}
      onSave={() => card.save(swarmPatch)}
    >
      <Checkbox checked={enabled} onChange={(enabled) => change({ enabled })}>
        Enable swarm — let this agent spawn parallel workers
      </Checkbox>
      <CardNote>
        Leave a cap blank to use the HQ default. Changes take effect on the agent's next message.
      </CardNote>
      <fieldset disabled={!enabled} className="grid min-w-0 grid-cols-2 gap-3">
        {SWARM_CAPS.map(({ cap, label }) => (
          <TextField
            key={cap}
            compact
            autoComplete="off"
            label={label}
            placeholder="default"
            error={
              caps[cap]?.trim() &&
              parsePositiveInt(caps[cap]) === null &&
              "Not a whole number above 0. The HQ default applies."
            }
            value={caps[cap]}
            onChange={(event) => change({ caps: { ...caps, [cap]: event.target.value } })}
          />
        ))}
        <TextField
          compact
          label="Allowed models (comma-separated, optional)"
          placeholder="e.g. anthropic/claude-haiku-4.5, openai/gpt-5-mini"
          hint="Extra models workers may use, comma-separated. Blank = orchestrator's model and fallbacks only."
          className="col-span-2"
          spellCheck={false}
          value={allowedModels}
          onChange={(event) => change({ allowedModels: event.target.value })}
        />
      </fieldset>
    </DraftCard>
  );
}

function swarmDraft(config: AgentConfig): SwarmDraft {
  const { swarm = {} } = config;
  return {
    enabled: subagentsEnabledFor(config),
    caps: Object.fromEntries(SWARM_CAPS.map(({ cap }) => [cap, String(swarm[cap] ?? "")])),
    allowedModels: Array.isArray(swarm.allowedModels) ? swarm.allowedModels.join(", ") : "",
  };
}

function parsePositiveInt(text: string): number | null {
  const value = typedNumber(text);
  return Number.isInteger(value) && value > 0 ? value : null;
}

/** A cap that is no whole number above 0 is left out, and so left to the HQ. */
function swarmPatch(draft: SwarmDraft, { subagents }: AgentConfig): AgentConfig {
  const caps = Object.entries(draft.caps)
    .map(([cap, text]) => [cap, parsePositiveInt(text)] as const)
    .filter(([, value]) => value !== null);
  const allowedModels = commaList(draft.allowedModels);
  return {
    swarm: { ...Object.fromEntries(caps), ...(allowedModels.length > 0 && { allowedModels }) },
    subagents: { ...subagents, enabled: draft.enabled },
  };
}
