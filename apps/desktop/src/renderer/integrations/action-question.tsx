import { Fragment, type Ref, useEffect, useRef, useState } from "react";
import type { HeldAction, HeldActionDetail } from "../../shared/connected-accounts.ts";
import { useRefusal } from "../asking/use-refusal.ts";
import { focusUnlessWriting } from "../hands/focus-unless-writing.ts";
import {
  type ActionAnswer,
  useConnectedAccountsStore,
} from "../hq-state/connected-accounts-store.ts";
import { onHqSwitch } from "../lib/hq-store.ts";
import { Button } from "../ui/button.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { ReadFailure, Reading } from "../ui/read-state.tsx";
import { ANSWER_TEXT } from "./action-words.ts";
import { FieldValue } from "./field-value.tsx";

const CONFIRM_TEXT = {
  loading: "Loading what the agent wants to do",
  detailFailed: "Couldn't load what the agent wants to do. Try again.",
  textChanged: "This changed after it opened. Read it again before you answer.",
};

interface ActionQuestionProps {
  action: HeldAction;
  entryRef: Ref<HTMLDivElement> | undefined;
  onAnswered: () => void;
}

/** A yes counts only for the very fields that stand above it: it is sent with their digest. */
export function ActionQuestion({ action, entryRef, onAnswered }: ActionQuestionProps) {
  const { id: actionId, title, effect } = action;
  const [detail, reload] = useActionDetail(actionId);
  const sending = useConnectedAccountsStore(({ answering }) => answering[actionId]);
  const [problem, setProblem] = useRefusal(`Your answer to “${title}”`);
  const [hasChanged, setHasChanged] = useState(false);
  const problemLine = useRef<HTMLDivElement>(null);
  const digest = typeof detail === "string" ? null : detail.digest;
  const { yes, no } = ANSWER_TEXT[effect];

  // Not back to the yes: a second press of the same key must not send what nobody has read.
  useEffect(() => {
    if (problem) focusUnlessWriting(problemLine.current);
  }, [problem]);

  async function answer(operation: ActionAnswer) {
    setProblem(null);
    const outcome = await useConnectedAccountsStore.getState().answer(operation, setProblem);
    setHasChanged(outcome === "text_changed");
    if (typeof outcome === "object") return setProblem(outcome.failed);
    setProblem(outcome === "done" ? null : CONFIRM_TEXT.textChanged);
    if (outcome === "done") onAnswered();
    else reload();
  }

  const confirm = () => digest !== null && answer({ type: "confirm_action", actionId, digest });
  const deny = () => answer({ type: "deny_action", actionId });

  return (
    <>
      <div ref={entryRef} tabIndex={-1} className="rounded-small">
        {detail === "loading" && <Reading>{CONFIRM_TEXT.loading}</Reading>}
        {detail === "failed" && (
          <ReadFailure onRetry={reload}>{CONFIRM_TEXT.detailFailed}</ReadFailure>
        )}
        {typeof detail !== "string" && <Fields fields={detail.fields} />}
      </div>
      <div className="flex flex-wrap gap-2">
        <Button
          look={effect === "delete" ? "danger" : "primary"}
          aria-label={`${yes}: ${title}`}
          busy={sending === "confirm_action"}
          disabled={digest === null || sending !== undefined}
          onClick={confirm}
        >
          {yes}
        </Button>
        <Button
          aria-label={`${no}: ${title}`}
          busy={sending === "deny_action"}
          disabled={sending !== undefined}
          onClick={deny}
        >
          {no}
        </Button>
      </div>
      {problem && (
        <div ref={problemLine} tabIndex={-1} className="outline-none">
          <FailureNotice tone={hasChanged ? "warn" : "bad"}>{problem}</FailureNotice>
        </div>
      )}
    </>
  );
}

/**
 * What was read of the actions that ask. Their cards appear with it, and move nothing around them
 * when a chat is opened again: the HQ refuses a yes to a text that has changed since.
 */
const details = new Map<string, HeldActionDetail>();
onHqSwitch(() => details.clear());

function useActionDetail(actionId: string) {
  const [detail, setDetail] = useState<HeldActionDetail | "loading" | "failed">(
    () => details.get(actionId) ?? "loading",
  );
  const isLoading = detail === "loading";
  useEffect(() => {
    if (!isLoading) return;
    let isWanted = true;
    useConnectedAccountsStore
      .getState()
      .actionDetail(actionId)
      .then((read) => {
        const isRead = read?.actionId === actionId;
        if (isRead) details.set(actionId, read);
        if (isWanted) setDetail(isRead ? read : "failed");
      });
    return () => {
      isWanted = false;
    };
  }, [actionId, isLoading]);
  return [detail, () => setDetail("loading")] as const;
}

const Fields = ({ fields }: Pick<HeldActionDetail, "fields">) => (
  <dl className="grid grid-cols-[fit-content(max(30%,5rem))_minmax(0,1fr)] gap-x-4 gap-y-1.5">
    {fields.map(({ label, value }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: labels may repeat
      <Fragment key={index}>
        <dt className="wrap-anywhere text-ink-faint">{label}</dt>
        <FieldValue value={value} />
      </Fragment>
    ))}
  </dl>
);
