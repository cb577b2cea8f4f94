import { Brain, RotateCw, Unplug } from "lucide-react";
import { memo, useContext } from "react";
import { AccountCall } from "../../integrations/account-call.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { useTranscriptControls } from "../controls.ts";
import { Disclosure } from "../disclosure.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { MutedRow } from "../messages/muted-row.tsx";
import { QuestionBlock } from "../questions/plain-question.tsx";
import { QuestionCard } from "../questions/question-card.tsx";
import { PENDING } from "../questions/question-card-states.ts";
import { FallbackRepair } from "../recovery/fallback-repair.tsx";
import { ProviderRecoveryCard } from "../recovery/recovery-card.tsx";
import { RowBoundary } from "../row-boundary.tsx";
import { CardPlaceContext } from "../subagents/card-place.ts";
import { SubagentCluster } from "../subagents/subagent-cluster.tsx";
import { SendMessageGroup } from "../threads/send-message-group.tsx";
import { RunningStep } from "../tools/running-step.tsx";
import { ToolBlock } from "../tools/tool-block.tsx";
import { CompactionDivider } from "./compaction-divider.tsx";
import type { ReplyBlock } from "./reply-blocks.ts";
import type { ReplyPart } from "./reply-part.ts";

type Part<Kind extends ReplyPart["kind"]> = Extract<ReplyPart, { kind: Kind }>;

interface BlockProps {
  block: ReplyBlock;
  failedRunId?: string | undefined;
}

/** One block of a reply. It is drawn again only when it has changed itself. */
export const ReplyBlockView = memo(function ReplyBlockView({ block, failedRunId }: BlockProps) {
  return (
    <RowBoundary shows={block}>
      <BlockContent block={block} failedRunId={failedRunId} />
    </RowBoundary>
  );
});

function BlockContent({ block, failedRunId }: BlockProps) {
  switch (block.kind) {
    case "text":
      return (
        <Markdown isGrowing={block.isGrowing ?? false} isEndFirst>
          {block.text}
        </Markdown>
      );
    case "thinking":
      return <Disclosure what="thinking">{block.text}</Disclosure>;
    case "tool":
      return <AccountCall call={block.call} row={<ToolBlock {...block.call} />} />;
    case "step":
      return <AccountCall call={block} row={<Step part={block} />} />;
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
    case "error":
      return (
        <ProviderRecoveryCard
          errorText={block.text}
          failure={block.failure}
          timestamp={block.timestamp}
          failedRunId={failedRunId}
        />
      );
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
    case "unknown":
      return (
        <p className="w-fit rounded-control px-2.5 py-1 text-ink-faint text-small ring-1 ring-line ring-inset">
          Activity from a newer orvanta version
        </p>
      );
  }
}

function Step({ part: { toolCallId, name, input, isLive } }: { part: Part<"step"> }) {
  const { onStopStep } = useTranscriptControls();
  return (
    <RunningStep
      toolCallId={toolCallId}
      name={name}
      input={input}
      isLive={isLive}
      onStop={onStopStep}
    />
  );
}

function Questions({ part: { toolCallId, questions } }: { part: Part<"questions"> }) {
  const { questionCards } = useTranscriptControls();
  const { conversationKey = "" } = useContext(CardPlaceContext);
  return (
    <QuestionCard
      conversation={conversationKey}
      toolCallId={toolCallId}
      questions={questions}
      state={questionCards?.stateFor(toolCallId) ?? PENDING}
      disabled={!questionCards?.interactive}
      onSubmit={(answers) => questionCards?.submit(toolCallId, answers)}
      onSkip={() => questionCards?.skip()}
    />
  );
}

function Question({ part: { id, question, options } }: { part: Part<"question"> }) {
  const { answerAttempts, onAnswerQuestion } = useTranscriptControls();
  const { conversationKey = "" } = useContext(CardPlaceContext);
  return (
    <QuestionBlock
      conversation={conversationKey}
      id={id}
      question={question}
      options={options}
      attempt={answerAttempts?.[id]}
      onAnswer={onAnswerQuestion && ((answer) => onAnswerQuestion(id, answer))}
    />
  );
}
