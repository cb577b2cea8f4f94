/*
 * Lets the user choose whether an agent sends messages to other agents and accepts theirs. Both
 * boxes edit one draft, and nothing is sent until Save.
 */
import type { AgentConfig } from "../../../shared/agents.ts";
import { Checkbox } from "../../ui/checkbox.tsx";
import type { CardPlace } from "./card-place.ts";
import { CardNote, DraftCard } from "./config-card.tsx";
import { useCardDraft } from "./use-card-draft.ts";

export function MessagesCard({ place }: { place: CardPlace }) {
  // The summary is made from the draft, so the header can differ from what is saved. This option
  // keeps the "Not saved" badge visible while the card is open, too.
  const card = useCardDraft(place, "messaging", messagingOf, { summarisesDraft: true });
  const { send, receive } = card.draft;
  return (
    <DraftCard
      cancel={false}
      card={card}
      title="Messages"
      summary={summaryOf(send, receive)}
      onSave={() => card.save((messaging) => ({ messaging }))}
    >
      <Checkbox checked={send} onChange={(send) => card.edit({ send, receive })}>
        Can message other agents
      </Checkbox>
      <Checkbox checked={receive} onChange={(receive) => card.edit({ send, receive })}>
        Accepts messages from other agents
      </Checkbox>
      <CardNote>
        Messages between agents stop at 12 per thread and 6 replies back and forth; a paused thread
        shows in Needs you. Changes take effect on the agent's next message.
      </CardNote>
    </DraftCard>
  );
}

/**
 * A missing setting counts as on: with only send saved as false, the agent still accepts messages.
 */
const messagingOf = ({ messaging }: AgentConfig) => ({
  send: messaging?.send ?? true,
  receive: messaging?.receive ?? true,
});

function summaryOf(send: boolean, receive: boolean): string {
  if (send && receive) return "Sends and accepts messages from other agents";
  if (send) return "Sends messages, does not accept them";
  return receive ? "Accepts messages, does not send them" : "Does not message other agents";
}
