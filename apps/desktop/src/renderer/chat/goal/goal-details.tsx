import { Circle, CircleCheck } from "lucide-react";
import type { ReactNode } from "react";
import type { GoalRecord } from "../../../shared/work.ts";
import {
  checksOf,
  limitsLine,
  startedBy,
  VERIFIED_FROM_REPLY,
  type VisibleCheck,
  visibleChecks,
} from "../../chat-state/goal-words.ts";

const EVIDENCE_SHOWN = 3;

/** Why a goal stands where it does, and what is left to do. */
export function GoalDetails({ record, agentName }: { record: GoalRecord; agentName: string }) {
  const { reason, evidence, nextAction, endedAt, limits } = record;
  const checks = visibleChecks(checksOf(record));
  return (
    <section
      aria-label="Goal details"
      data-selectable
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard
      tabIndex={0}
      className="wrap-anywhere relative grid min-h-0 grid-cols-[auto_1fr] items-baseline gap-x-4 gap-y-2 overflow-y-auto px-3.5 py-3 -outline-offset-2"
    >
      {reason?.message && (
        <Block heading="Why">
          <p>{reason.message}</p>
          {reason.repairAction && <p className="text-ink-muted">{reason.repairAction}</p>}
        </Block>
      )}
      {checks.length > 0 && (
        <Block heading="Checks">
          <ul className="space-y-0.5">
            {checks.map((check) => (
              <Check key={check.id} check={check} />
            ))}
          </ul>
        </Block>
      )}
      {evidence.length > 0 && (
        <Block heading="Latest evidence">
          <ul className="space-y-0.5">
            {evidence.slice(-EVIDENCE_SHOWN).map(({ id, success, summary }) => (
              <li key={id}>
                {!success && <span className="text-bad">Failed: </span>}
                {summary}
              </li>
            ))}
          </ul>
        </Block>
      )}
      {nextAction && !endedAt && <Block heading="Next action">{nextAction}</Block>}
      {limits && <Block heading="Limits">{limitsLine(limits)}</Block>}
      <p className="col-start-2 text-ink-faint text-small">{startedBy(record, agentName)}</p>
    </section>
  );
}

function Block({ heading, children }: { heading: string; children: ReactNode }) {
  return (
    <>
      <h2 className="whitespace-nowrap font-medium text-ink-faint text-small">{heading}</h2>
      <div>{children}</div>
    </>
  );
}

function Check({ check: { text, verified, fromReply } }: { check: VisibleCheck }) {
  const Mark = verified ? CircleCheck : Circle;
  const said = fromReply ? "verified from the reply text" : verified ? "verified" : "not yet";
  return (
    <li className="relative pl-5.5">
      <Mark
        aria-hidden="true"
        className={`absolute top-0.75 left-0 size-3.5 ${verified ? "text-good" : "text-ink-faint"}`}
      />
      {text}
      <span className="sr-only"> ({said})</span>
      {fromReply && (
        <span aria-hidden="true" className="block text-ink-faint text-small">
          {VERIFIED_FROM_REPLY}
        </span>
      )}
    </li>
  );
}
