/*
 * Turns a provider failure into a card with a sentence, optional details and at most one repair
 * button. `useCard` gathers the recorded failure, the raw error text and the state of the failed
 * run into one object, and the exported component speaks its sentence and draws either the
 * resolved or the failing view from it. The run is found through `FailedRunContext`, so a card
 * outside such a provider has no retry and knows of no repair. Both views and the spoken line take
 * their wording from `sentenceOf`, which keeps them in agreement.
 */
import { createContext, useContext } from "react";
import type { ProviderFailure } from "../../../shared/chat-frames.ts";
import { useSpoken } from "../../lib/say.ts";
import { useKnownModels, useProviderLabel } from "../../providers/use-available-models.ts";
import { useTranscriptControls } from "../controls.ts";
import { Disclosure } from "../disclosure.tsx";
import { Actions, Frame, NextStep, RetryFailed, ViewLogs } from "./card-parts.tsx";
import { cardCategory, providerErrorDetail } from "./error-text.ts";
import {
  ACTION_LABELS,
  actionHandler,
  keyCheckLine,
  outdatedService,
  recoveryFor,
  withMessage,
} from "./recovery.ts";
import { UpdateCheck } from "./update-check.tsx";

/**
 * Compared by identity of text in `Failing`, so that the note isn't shown twice when it is already
 * the card's sentence.
 */
const TOOLS_RAN_NOTE =
  "Some actions may already have completed. Check the chat, then send a new message.";

/** The run of the reply around the card, if that has ended with a failure. */
export const FailedRunContext = createContext<string | undefined>(undefined);

interface RecoveryCardProps {
  errorText: string;
  failure: ProviderFailure | undefined;
  timestamp: string | undefined;
  /** It comes before the user's eyes, rather than with its chat. */
  isNews: boolean;
}

/** Stands in place of a provider's raw error: what happened, and the way to put it right. */
export function ProviderRecoveryCard(props: RecoveryCardProps) {
  const card = useCard(props);
  useSpoken(sentenceOf(card), { isNews: props.isNews });
  return card.isResolved ? <Resolved {...card} /> : <Failing {...card} />;
}

type Card = ReturnType<typeof useCard>;

/**
 * Hooks run here unconditionally and in a fixed order; the failure may be missing altogether, so
 * each lookup has to cope with undefined.
 */
function useCard({ errorText, failure, timestamp }: RecoveryCardProps) {
  const runId = useContext(FailedRunContext);
  const { failedTurnRecovery, onNavigateToConnections, navigateToLogs } = useTranscriptControls();
  const labelOf = useProviderLabel();
  const modelLabel = useKnownModels().find(({ value }) => value === failure?.model)?.label;
  const providerLabel = failure?.provider ? labelOf(failure.provider) : undefined;
  const turn = runId === undefined ? undefined : failedTurnRecovery?.(runId);
  // A run that the controls know nothing of counts as neither repaired nor refused.
  const { repaired = false, retryRefused = false, retryFailed = false, keyCheck } = turn ?? {};
  const isUnasked = turn?.isUnasked ?? false;

  const category = cardCategory(failure?.category, errorText);
  // The category comes after the spread failure, so the one worked out from the error text
  // replaces the recorded one.
  const recovery = recoveryFor({ ...failure, category, providerLabel, modelLabel, isUnasked });
  // Anything but a recorded "none" counts as tools having run, which withholds the retry and shows
  // the note instead.
  const toolsRan = retryRefused || (failure !== undefined && failure.toolEffects !== "none");
  // "checking" is a bare string without a result, so it is ruled out first. A check that is still
  // running or was never made doesn't count as a refusal.
  const isKeyRefused = repaired && keyCheck !== "checking" && keyCheck?.result === "not_accepted";
  // Stays undefined without a recorded failure, and the repair then opens the page of all
  // providers. The run's id goes along only when there is one.
  const toRepair = failure && { ...failure, category, ...(runId && { runId }) };
  // A refused key outweighs all signs of success: the card is resolved only if no refusal stands
  // and either the user has repaired the connection or the failure's own sign-in was renewed.
  return {
    ...recovery,
    provider: providerLabel ?? "The provider",
    service: outdatedService(failure?.provider, providerLabel),
    detail: category === "run_refused" ? null : providerErrorDetail(errorText),
    isResolved: !isKeyRefused && (repaired || failure?.refresh?.state === "renewed"),
    isKeyRefused,
    isUnasked,
    repaired,
    keyCheck,
    toolsRan,
    retryFailed,
    // Without a record nobody knows what the run has done already.
    onRetry: failure && !toolsRan ? turn?.onRetry : undefined,
    onRepair: actionHandler(recovery.action, onNavigateToConnections, toRepair),
    onViewLogs: timestamp === undefined ? undefined : navigateToLogs,
  };
}

function Resolved(card: Card) {
  // The tools note and the retry button exclude each other, since `useCard` gives no `onRetry`
  // once tools may have run.
  const { provider, repaired, keyCheck, toolsRan, retryFailed, onRetry } = card;
  return (
    <Frame isResolved sentence={sentenceOf(card)}>
      {repaired && keyCheck && <p aria-live="polite">{keyCheckLine(keyCheck, provider)}</p>}
      {toolsRan && <p>{TOOLS_RAN_NOTE}</p>}
      {onRetry && (
        <Actions>
          <NextStep takesFocus={repaired} onClick={onRetry}>
            Retry message
          </NextStep>
          {retryFailed && <RetryFailed />}
        </Actions>
      )}
    </Frame>
  );
}

function Failing(card: Card) {
  const { action, body, detail, isKeyRefused, toolsRan, retryFailed, onRetry, onViewLogs } = card;
  const sentence = sentenceOf(card);
  const isOutdated = action === "check_updates";
  // "try_again" and null have no repair handler, so their button sends the message again. After a
  // refused key the button goes back to the repair, for a retry would meet the same key.
  const retries = !isKeyRefused && (action === "try_again" || action === null);
  const onClick = retries ? onRetry : card.onRepair;
  return (
    <Frame sentence={sentence}>
      {body && <p>{body}</p>}
      {toolsRan && sentence !== TOOLS_RAN_NOTE && <p>{TOOLS_RAN_NOTE}</p>}
      {detail && action === null && <p>{detail}</p>}
      {detail && action !== null && !isOutdated && !isKeyRefused && (
        <Disclosure what="details">{detail}</Disclosure>
      )}
      {isOutdated ? (
        <UpdateCheck service={card.service} {...{ onRetry, retryFailed, onViewLogs }} />
      ) : (
        <Actions>
          {onClick && (
            <NextStep takesFocus={isKeyRefused} onClick={onClick}>
              {ACTION_LABELS[action ?? "try_again"]}
            </NextStep>
          )}
          {onClick && onRetry && retryFailed && <RetryFailed />}
          {onViewLogs && <ViewLogs onClick={onViewLogs} />}
        </Actions>
      )}
    </Frame>
  );
}

/**
 * The order matters: success first, then a refused key, then the failure itself. With no action
 * and tools that ran, the note becomes the sentence, because "This reply failed." would invite
 * sending the message again.
 */
function sentenceOf(card: Card): string {
  const { isResolved, isUnasked, isKeyRefused, provider, action, toolsRan, sentence } = card;
  if (isResolved) return withMessage("Connection updated.", isUnasked);
  if (isKeyRefused) return `${provider} did not accept the new key.`;
  return action === null && toolsRan ? TOOLS_RAN_NOTE : sentence;
}
