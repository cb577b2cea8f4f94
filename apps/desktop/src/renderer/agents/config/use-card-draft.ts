import { useState } from "react";
import type { AgentConfig } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { followChange } from "../../hq-state/changes-under-way.ts";
import { reuse } from "../../lib/reuse.ts";
import { type CardPlace, saveFailure } from "./card-place.ts";

export type CardDraft = ReturnType<typeof useCardDraft<unknown>>;

/**
 * A card's draft and its save. The outcome of a save belongs to this card, whichever is open by
 * then. A card that `summarisesDraft` still shows what was cancelled until the agent changes.
 */
export function useCardDraft<Draft>(
  place: CardPlace,
  field: string,
  read: (config: AgentConfig) => Draft,
  { summarisesDraft = false } = {},
) {
  const { agent, open } = place;
  const saved = read(agent.config);
  const typed = useDraft(`agent:${agent.id}`, field, saved);
  const [cancelled, setCancelled] = useState({ agent, draft: saved });
  const write = useWrite([agent.name, "changed"], saveFailure);
  const unsaved = summarisesDraft && cancelled.agent === agent ? cancelled.draft : saved;
  const draft = typed.isEdited ? typed.value : unsaved;

  const [wasOpen, setWasOpen] = useState(open);
  if (wasOpen !== open) {
    setWasOpen(open);
    // A failure that came while the card was closed waits until it has been seen.
    if (!open) write.clear();
  }

  return {
    ...place,
    /** What is saved, until the user has changed it. */
    draft,
    isEdited: reuse(saved, draft) !== saved,
    /** The summary tells of the draft, which must not pass for what is saved. */
    summarisesDraft,
    saving: write.busy,
    error: write.failure,
    edit(draft: Draft): void {
      setCancelled({ agent, draft: saved });
      typed.write(draft);
    },
    /** Closes the card without its draft. */
    cancel(): void {
      setCancelled({ agent, draft });
      typed.letGo();
      place.onOpenChange(false);
    },
    /** Whether the HQ took it. The patch is made from the agent as it stands by then. */
    async save(patchFrom: (draft: Draft, config: AgentConfig) => AgentConfig): Promise<boolean> {
      const isSaved = await write.run(() => {
        const saving = useAgentsStore
          .getState()
          .rewriteAgent(agent.id, ({ config }) =>
            patchFrom(typed.over(read(config ?? {}), draft), config ?? {}),
          );
        // A message that is sent next is meant for the new model or folder.
        const isMeant = field === "models" || field === "workspace";
        return isMeant ? followChange(agent.id, saving) : saving;
      });
      // What was typed while the save ran isn't saved yet.
      if (isSaved && typed.letGo()) place.onOpenChange(false);
      return isSaved;
    },
  };
}
