/*
 * Draws a sub-agent's conversation from its projection in the chat store, as replies and plain
 * paragraphs. Until the projection is there it shows a loading line, or nothing if an error is
 * recorded for it. Two contexts are set around the rows: empty controls, and a card place one
 * level deeper than the one outside.
 */
import { memo, useContext, useMemo } from "react";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import { messagesInOrder } from "../../chat-state/projection/messages.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { cx } from "../../ui/cx.ts";
import { Reading } from "../../ui/read-state.tsx";
import { type TranscriptControls, TranscriptControlsContext } from "../controls.ts";
import { Reply } from "../reply/reply.tsx";
import { CardPlaceContext } from "./card-place.ts";

/** Submit, Retry and "Stop step" of the reply around it would act on the parent's run. */
const NO_CONTROLS: TranscriptControls = {};

/** A sub-agent's own conversation, to be read only. */
export function SubagentTranscript({ subagentId }: { subagentId: string }) {
  const projection = useChatStore(({ projections }) => projections[subagentId]);
  const hasFailed = useChatStore(({ openErrorByConversation: errors }) => subagentId in errors);
  const around = useContext(CardPlaceContext);
  // Stays the same object while the place around it does, since a new context value redraws
  // whatever reads it. Inside a place of depth 1, the rows get depth 2.
  const place = useMemo(() => ({ ...around, depth: around.depth + 1 }), [around]);

  // Its card tells why.
  if (!projection) return hasFailed ? null : <Reading>Loading transcript…</Reading>;
  const rows = messagesInOrder(projection);
  if (rows.length === 0) {
    return <p className="text-ink-faint">This sub-agent has no transcript yet.</p>;
  }
  return (
    <TranscriptControlsContext value={NO_CONTROLS}>
      <CardPlaceContext value={place}>
        {rows.map((row) => (
          <Row key={row.id} row={row} />
        ))}
      </CardPlaceContext>
    </TranscriptControlsContext>
  );
}

/**
 * Memoised on the message object, so a message that keeps its identity isn't drawn again when
 * another one changes.
 */
const Row = memo(function Row({ row: { content, status, origin } }: { row: ConversationMessage }) {
  if (content.type === "assistant") return <Reply events={content.events} status={status} />;
  const isOrder = origin === "parent" || origin === "notification";
  return (
    <p
      data-selectable
      dir="auto"
      className={cx(
        "wrap-anywhere",
        isOrder ? "text-ink-muted italic" : "w-fit rounded-control bg-raised px-2.5 py-1.5",
      )}
    >
      {isOrder && "from orchestrator: "}
      {content.text}
    </p>
  );
});
