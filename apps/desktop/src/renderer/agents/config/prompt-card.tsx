/*
 * Edits an agent's system prompt as a draft that is sent on Save. The header shows the beginning
 * of the saved prompt, not of the draft, so it changes only once a save has gone through.
 */
import type { AgentConfig } from "../../../shared/agents.ts";
import { TextArea } from "../../ui/field.tsx";
import { truncateText } from "../../words/truncate-text.ts";
import type { CardPlace } from "./card-place.ts";
import { DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

const SUMMARY_LENGTH = 100;

const promptOf = ({ systemPrompt = "" }: AgentConfig) => systemPrompt;

export function PromptCard({ place }: { place: CardPlace }) {
  const saved = promptOf(place.agent.config);
  const card = useCardDraft(place, "systemPrompt", promptOf);
  // The dots are added only when something is cut: 100 characters show whole, 101 do not.
  const start = saved.length > SUMMARY_LENGTH ? `${truncateText(saved, SUMMARY_LENGTH)}...` : saved;
  return (
    <DraftCard
      card={card}
      title="System Prompt"
      summary={start || "(none)"}
      onSave={() => card.save((systemPrompt) => ({ systemPrompt }))}
    >
      <TextArea
        labelHidden
        label="System Prompt"
        rows={8}
        value={card.draft}
        onChange={(event) => card.edit(event.target.value)}
      />
    </DraftCard>
  );
}
