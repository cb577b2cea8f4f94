import { Checkbox } from "../../ui/checkbox.tsx";
import { TextField } from "../../ui/field.tsx";
import type { CardPlace } from "./card-place.ts";
import { CardNote, DraftCard } from "./config-card.tsx";
import {
  parsePositiveInt,
  SWARM_CAPS,
  type SwarmDraft,
  swarmDraft,
  swarmPatch,
} from "./config-rules.ts";
import { useCardDraft } from "./use-card-draft.ts";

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
