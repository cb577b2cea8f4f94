import { memo, useContext, useMemo } from "react";
import type { SubagentMessage } from "../../chat-state/chat-store/state.ts";
import { liveReplyOf } from "../../chat-state/subagent-rows.ts";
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
  const rows = useChatStore(({ subagentUi }) => subagentUi[subagentId]?.transcript);
  const isLoaded = useChatStore(({ subagentUi }) => subagentUi[subagentId]?.transcriptLoaded);
  const hasFailed = useChatStore(({ subagentUi }) => !!subagentUi[subagentId]?.transcriptFailure);
  const around = useContext(CardPlaceContext);
  const place = useMemo(() => ({ ...around, depth: around.depth + 1 }), [around]);

  if (!rows?.length) {
    // Its card tells why.
    if (hasFailed) return null;
    if (!isLoaded) return <Reading>Loading transcript…</Reading>;
    return <p className="text-ink-faint">This sub-agent has no transcript yet.</p>;
  }
  return (
    <TranscriptControlsContext value={NO_CONTROLS}>
      <CardPlaceContext value={place}>
        {rows.map((row) => (
          <Row key={row.id} subagentId={subagentId} row={row} />
        ))}
      </CardPlaceContext>
    </TranscriptControlsContext>
  );
}

const Row = memo(function Row({ subagentId, row }: { subagentId: string; row: SubagentMessage }) {
  const live = useChatStore((state) => liveReplyOf(state, subagentId, row));
  const { content, status, origin } = row;
  if (content.type === "assistant") {
    return <Reply events={live?.events ?? content.events} status={live?.status ?? status} />;
  }
  const isOrder = origin === "parent" || origin === "notification";
  return (
    <p
      data-selectable
      dir="auto"
      className={cx(
        "wrap-anywhere whitespace-pre-wrap",
        isOrder ? "text-ink-muted italic" : "w-fit rounded-control bg-raised px-2.5 py-1.5",
      )}
    >
      {isOrder && "from orchestrator: "}
      {content.text}
    </p>
  );
});
