/*
 * Draws one block of an agent's reply by choosing a component for its kind. `ReplyBlockView` is
 * memoized and wraps each block in a boundary, with `BlockContent` doing the choosing inside it.
 * Most kinds need only the fields of the block, while the two question kinds also join in the
 * transcript controls and the place of the card, and the card with several questions looks into
 * the chat store for answers already on their way.
 */
import { Brain, RotateCw, Unplug } from "lucide-react";
import { memo, useContext } from "react";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { AccountCall } from "../../integrations/account-call.tsx";
import { useSpoken } from "../../lib/say.ts";
import { cx } from "../../ui/cx.ts";
import { Boundary } from "../../ui/part-boundary.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import type { BunchedProps } from "../bunches.tsx";
import { useTranscriptControls } from "../controls.ts";
import { Disclosure } from "../disclosure.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { MutedRow } from "../messages/muted-row.tsx";
import { failedRow, NotShown } from "../not-shown.tsx";
import { QuestionBlock } from "../questions/plain-question.tsx";
import { QuestionCard } from "../questions/question-card.tsx";
import { PENDING } from "../questions/question-card-states.ts";
import { FallbackRepair } from "../recovery/fallback-repair.tsx";
import { ProviderRecoveryCard } from "../recovery/recovery-card.tsx";
import { CardPlaceContext } from "../subagents/card-place.ts";
import { SubagentCluster } from "../subagents/subagent-cluster.tsx";
import { SendMessageGroup } from "../threads/send-message-group.tsx";
import { RunningStep } from "../tools/running-step.tsx";
import { ToolBlock } from "../tools/tool-block.tsx";
import type { ReplyBlock } from "./reply-blocks.ts";
import type { ReplyPart } from "./reply-part.ts";
import { useNewsOf } from "./seen-blocks.ts";

/**
 * Picks the one member of the union with this kind, so that a component gets exactly the fields
 * its block carries.
 */
type Part<Kind extends ReplyPart["kind"]> = Extract<ReplyPart, { kind: Kind }>;

/** One block of a reply. It is drawn again only when it has changed itself. */
export const ReplyBlockView = memo(function ReplyBlockView({ item }: BunchedProps<ReplyBlock>) {
  return (
    <Boundary shows={item} instead={failedRow}>
      <BlockContent block={item} />
    </Boundary>
  );
});

function BlockContent({ block }: { block: ReplyBlock }) {
  // Read before the switch, as a hook must run on every render whatever the kind. Text blocks hand
  // it on for reading out, and an error counts as news only when it is "all".
  const news = useNewsOf(block);
  switch (block.kind) {
    case "text":
      return (
        <Markdown isGrowing={block.isGrowing ?? false} place="reply" readOut={news}>
          {block.text}
        </Markdown>
      );
    // Thoughts go behind a disclosure rather than among the words of the reply.
    case "thinking":
      return <Disclosure what="thinking">{block.text}</Disclosure>;
    case "tool":
      return <AccountCall call={block.call} row={<ToolBlock {...block.call} />} />;
    // A call without its result yet. When the result comes, the block turns into "tool" under the
    // same key, and both go through `AccountCall`, with only the row differing.
    case "step":
      return <AccountCall call={block} row={<RunningStep call={block} />} />;
    case "questions":
      return <Questions part={block} />;
    case "question":
      return <Question part={block} />;
    case "subagents":
      return <SubagentCluster groups={block.groups} isStreaming={block.isStreaming} />;
    case "sends":
      return <SendMessageGroup calls={block.calls} />;
    case "compaction":
      return <CompactionDivider overflow={block.overflow} />;
    // The raw text goes along with the recorded failure, because the card reads its category and
    // details from it. Without a timestamp the card offers no way to the logs.
    case "error":
      return (
        <ProviderRecoveryCard
          errorText={block.text}
          failure={block.failure}
          timestamp={block.timestamp}
          isNews={news === "all"}
        />
      );
    // The repair link needs a recorded failure, and the spinner turns only while this retry is
    // still going on.
    case "retry":
      return (
        <MutedRow icon={RotateCw}>
          {block.text} {block.failure && <FallbackRepair failure={block.failure} />}{" "}
          {block.isLive && <Spinner />}
        </MutedRow>
      );
    case "memory":
      return <MutedRow icon={Brain}>{block.text}</MutedRow>;
    case "connector":
      return (
        <MutedRow icon={Unplug} tone="text-warn">
          {block.text}
        </MutedRow>
      );
    // Admits that something happened instead of silently dropping it.
    case "unknown":
      return <NotShown>Activity from a newer orvanta version</NotShown>;
  }
}

/** Where the agent's memory of the conversation was condensed. */
function CompactionDivider({ overflow }: { overflow: boolean }) {
  return (
    <div
      className={cx(
        "flex items-center gap-3 text-small before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line",
        overflow ? "text-bad" : "text-ink-faint",
      )}
    >
      {overflow ? "Context compacted (overflow)" : "Context compacted"}
    </div>
  );
}

function Questions({ part: { toolCallId, questions } }: { part: Part<"questions"> }) {
  // The controls may have no question cards; the card is then drawn as pending and disabled, and
  // its handlers do nothing.
  const { questionCards } = useTranscriptControls();
  const { conversationKey } = useContext(CardPlaceContext);
  const state = questionCards?.stateFor(toolCallId) ?? PENDING;
  // True when some send intent of this conversation carries answers to this very call. A
  // conversation without intents falls back to an empty record, and the selector yields a plain
  // boolean rather than a new object for each store change.
  const haveLeft = useChatStore(({ ordinarySendIntentsByConversation: intents }) =>
    Object.values(intents[conversationKey] ?? {}).some(
      ({ questionAnswers }) => questionAnswers?.toolCallId === toolCallId,
    ),
  );
  // Pending although answers have left means that they were not confirmed. With no answers sent, a
  // pending card is simply waiting, and with any other state the card speaks for itself.
  const failure =
    state.kind === "pending" && haveLeft
      ? "HQ did not confirm your answers. Submit them again."
      : null;
  // Speaks the same sentence that stands under the card; null stands for nothing to say.
  useSpoken(failure);
  return (
    <>
      <QuestionCard
        conversation={conversationKey}
        toolCallId={toolCallId}
        questions={questions}
        state={state}
        disabled={!questionCards?.interactive}
        onSubmit={(answers) => questionCards?.submit(toolCallId, answers)}
        onSkip={() => questionCards?.skip()}
      />
      {failure && <p className="text-bad text-small">{failure}</p>}
    </>
  );
}

function Question({
  part: { id, question, options, isOpen, isAnswered },
}: {
  part: Part<"question">;
}) {
  // Attempts are looked up by the question's id, so one question's attempt doesn't show on
  // another.
  const { answerAttempts, onAnswerQuestion } = useTranscriptControls();
  // A question is drawn open only at depth 0. The answer handler is passed only while the block
  // itself is open and the controls can take an answer.
  const { conversationKey, depth } = useContext(CardPlaceContext);
  return (
    <QuestionBlock
      conversation={conversationKey}
      id={id}
      question={question}
      options={options}
      attempt={answerAttempts?.[id]}
      isOpen={isOpen && depth === 0}
      isAnswered={isAnswered}
      onAnswer={isOpen && onAnswerQuestion ? (answer) => onAnswerQuestion(id, answer) : undefined}
    />
  );
}
