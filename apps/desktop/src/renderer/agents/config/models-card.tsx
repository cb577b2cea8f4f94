/*
 * Edits the model an agent uses and the fallbacks after it, as one draft. The models on offer are
 * read separately, and the editor waits for that read; after a failed one it still appears, below
 * a retry notice.
 */
import type { AgentConfig } from "../../../shared/agents.ts";
import { modelLabel } from "../../providers/model-chain.ts";
import { ModelChainEditor } from "../../providers/model-chain-editor.tsx";
import { useAvailableModels } from "../../providers/use-available-models.ts";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import type { CardPlace } from "./card-place.ts";
import { DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

interface ModelsCardProps {
  place: CardPlace;
  /**
   * Undefined when the agent has no list of providers of its own, which is not the same as an
   * empty list.
   */
  allowedProviders: readonly string[] | undefined;
}

export function ModelsCard({ place, allowedProviders }: ModelsCardProps) {
  const { models, status, refreshing, refresh, load } = useAvailableModels();
  const card = useCardDraft(place, "models", chainOf, { summarisesDraft: true });
  // The main model comes first, so the summary reads in order, such as "A → B" for one fallback.
  const chain = [card.draft.model, ...card.draft.fallbackModels];
  return (
    <DraftCard
      card={card}
      title="Models"
      summary={chain.map((id) => modelLabel(models, id)).join(" → ")}
      onSave={() => card.save((chain) => chain)}
    >
      {status === "failed" && <ReadFailure onRetry={load}>The models did not load.</ReadFailure>}
      {status === "loading" ? (
        <Reading>Loading…</Reading>
      ) : (
        <ModelChainEditor
          {...card.draft}
          availableModels={models}
          allowedProviders={allowedProviders}
          refreshing={refreshing}
          onRefresh={refresh}
          onChange={card.edit}
        />
      )}
    </DraftCard>
  );
}

/**
 * The draft has the same field names as the configuration, which is why Save can send it as it is.
 */
const chainOf = ({ model = "", fallbackModels = [] }: AgentConfig) => ({ model, fallbackModels });
