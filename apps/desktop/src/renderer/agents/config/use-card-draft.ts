import { useRef, useState } from "react";
import type { AgentConfig } from "../../../shared/agents.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { useRefusal } from "../../lib/use-refusal.ts";
import { type CardPlace, saveFailure } from "./card-place.ts";

export interface CardDraft<Draft> extends CardPlace {
  /** What is saved, until the user has changed it. */
  readonly draft: Draft;
  readonly isEdited: boolean;
  readonly saving: boolean;
  readonly error: string | null;
  edit(draft: Draft): void;
  /** Whether the HQ took it. */
  save(patch: AgentConfig): Promise<boolean>;
}

/**
 * A card's draft and its save. No reload of the agent touches the draft of an open card, and the
 * outcome of a save belongs to this card, whichever is open by then. An unsaved draft is dropped
 * when the card is opened again, or with `keep` when the agent changes while the card is closed.
 */
export function useCardDraft<Draft>(
  place: CardPlace,
  saved: Draft,
  { keep = false } = {},
): CardDraft<Draft> {
  const { agent, open } = place;
  const [edited, setEdited] = useState<{ readonly draft: Draft } | null>(null);
  const [saving, setSaving] = useState(false);
  const [error, setError] = useRefusal(`${agent.name} could not be changed`);
  const edits = useRef(0);

  const [before, setBefore] = useState({ agent, open });
  if (before.agent !== agent || before.open !== open) {
    setBefore({ agent, open });
    // A failure that came while the card was closed waits, with its draft, until it has been seen.
    if (before.open && !open) setError(null);
    const isOver = keep ? !open && before.agent !== agent : open && !before.open;
    if (isOver && !saving && error === null) setEdited(null);
  }

  return {
    ...place,
    draft: edited ? edited.draft : saved,
    isEdited: edited !== null && JSON.stringify(edited.draft) !== JSON.stringify(saved),
    saving,
    error,
    edit(draft) {
      edits.current += 1;
      setEdited({ draft });
    },
    async save(patch) {
      const sentAfter = edits.current;
      setSaving(true);
      setError(null);
      try {
        await useAgentsStore.getState().updateAgent(agent.id, patch);
        // What was typed while the save ran isn't saved yet.
        if (edits.current === sentAfter) {
          setEdited(null);
          place.onOpenChange(false);
        }
        return true;
      } catch (failure) {
        setError(saveFailure(failure), ipcErrorMessage(failure));
        return false;
      } finally {
        setSaving(false);
      }
    },
  };
}
