import { memo, type RefObject, useMemo, useState } from "react";
import type { ConversationProjection } from "../chat-state/projection/model.ts";
import { newestReply } from "../chat-state/projection/replies.ts";
import { Boundary } from "../ui/part-boundary.tsx";
import { type TranscriptControls, TranscriptControlsContext } from "./controls.ts";
import type { ReadOut } from "./markdown/read-out.ts";
import { InputBubble } from "./messages/input-bubble.tsx";
import { MessageBubble } from "./messages/message.tsx";
import { failedRow } from "./not-shown.tsx";
import { Reply } from "./reply/reply.tsx";
import { CardPlaceContext } from "./subagents/card-place.ts";
import { ThreadStateAfter } from "./threads/thread-state-row.tsx";
import { createRowReader, type TimelineRow } from "./timeline-rows.ts";
import { useReach } from "./use-reach.ts";

interface ConversationTimelineProps {
  /** The same for as long as nothing changes in them. */
  controls: TranscriptControls;
  projection: ConversationProjection;
  /** The element that scrolls around the transcript. */
  scrollContainerRef: RefObject<HTMLElement | null>;
}

/** One open conversation, from its oldest message to what its agent is doing right now. */
export function ConversationTimeline({
  controls,
  projection,
  scrollContainerRef,
}: ConversationTimelineProps) {
  const [readRows] = useState(createRowReader);
  const [start, edge] = useReach(projection, scrollContainerRef);
  const rows = useMemo(() => readRows(projection, start), [readRows, projection, start]);
  // Of several replies that come at once, as after a night, only the last is read out.
  const newest = newestReply(projection)?.id;
  const [first] = useState(newest);
  const newsKey = newest !== first && `reply:${newest}`;
  const key = projection.conversation.id;
  const place = useMemo(() => ({ conversationKey: key, depth: 0 }), [key]);

  return (
    <TranscriptControlsContext value={controls}>
      <CardPlaceContext value={place}>
        <div className="space-y-5">
          <div ref={edge} className="m-0" />
          {rows.map((row) => (
            <Row key={row.key} row={row} news={row.key === newsKey ? "all" : newsOf(row)} />
          ))}
        </div>
      </CardPlaceContext>
    </TranscriptControlsContext>
  );
}

/** Whoever comes back to a running reply hears how it goes on. */
const newsOf = (row: TimelineRow): ReadOut | undefined =>
  row.kind === "reply" && row.status === "streaming" ? "rest" : undefined;

interface RowProps {
  row: TimelineRow;
  /** Settled as the row appears. */
  news: ReadOut | undefined;
}

const Row = memo(function Row({ row, news }: RowProps) {
  return (
    <Boundary shows={row} instead={failedRow}>
      <RowContent row={row} news={news} />
    </Boundary>
  );
});

function RowContent({ row, news }: RowProps) {
  switch (row.kind) {
    case "input":
      return <InputBubble input={row.input} step={row.step} />;
    case "message":
      return <MessageBubble message={row.message} isQuiet={row.isQuiet} />;
    case "thread":
      return <ThreadStateAfter threadId={row.threadId} />;
    case "reply":
      return <Reply events={row.events} status={row.status} runId={row.runId} news={news} />;
  }
}
