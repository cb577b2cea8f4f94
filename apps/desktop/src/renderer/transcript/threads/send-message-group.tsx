/*
 * Draws a run of messages to other agents as one button with a count, which opens the list of
 * them. Recipient, text and outcome are read from each call's input and result. The same isSent
 * check decides both the count on the button and the wording of each item.
 */
import { Send } from "lucide-react";
import { useState } from "react";
import {
  parseSendMessageResult,
  sendMessageOutcome,
  sendMessageRecipient,
  sendMessageText,
} from "../../chat-state/send-message-result.ts";
import { Chevron } from "../../ui/chevron.tsx";
import { cx } from "../../ui/cx.ts";
import { withoutMarks } from "../../words/without-marks.ts";
import type { ToolCall } from "../tools/tool-block.tsx";

/** Messages to other agents that were sent one after the other, in one line. */
export function SendMessageGroup({ calls }: { calls: readonly ToolCall[] }) {
  const [isOpen, setOpen] = useState(false);
  // With three calls of which one was refused, the line reads "Sent 2 of 3 messages"; with none
  // refused or failed, "Sent 3 messages".
  const sent = calls.filter(isSent).length;
  return (
    <section
      data-tool
      className={cx("rounded-control text-ui", isOpen && "bg-panel ring-1 ring-line ring-inset")}
    >
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="flex w-full items-center gap-2 rounded-control px-2 py-1.5 hover:bg-hover [&_svg]:size-3.5 [&_svg]:text-ink-faint"
      >
        <Send aria-hidden="true" />
        Sent {sent < calls.length && `${sent} of `}
        {calls.length} messages
        <Chevron />
      </button>
      {isOpen && (
        <ul data-selectable className="space-y-2 pr-2.5 pb-2.5 pl-7.5">
          {calls.map((call, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list only grows at its end
            <Sent key={index} call={call} />
          ))}
        </ul>
      )}
    </section>
  );
}

/**
 * A result that can't be parsed still counts as sent if the call is no error, because undefined
 * differs from "refused".
 */
const isSent = ({ result, isError }: ToolCall): boolean =>
  !isError && parseSendMessageResult(result)?.status !== "refused";

function Sent({ call }: { call: ToolCall }) {
  const { input, result, isError } = call;
  const to = sendMessageRecipient(input);
  // The title keeps this text whole, while the visible line passes it through withoutMarks and
  // cuts it to one line.
  const text = sendMessageText(input);
  const sent = parseSendMessageResult(result);
  // An error comes before the parsed status, here as in the outcome shown beside the recipient.
  const tone = isError ? "text-bad" : sent?.status === "refused" ? "text-warn" : "text-ink-faint";
  return (
    <li>
      <p className="flex flex-wrap items-baseline justify-between gap-x-3">
        <span>
          {isSent(call) ? "Sent to" : "To"} {to || "an agent"}
        </span>
        <span className={cx("text-small", tone)}>
          {isError ? "failed" : sendMessageOutcome(sent, to)}
        </span>
      </p>
      <p title={text} className="truncate text-ink-muted text-small">
        {withoutMarks(text)}
      </p>
    </li>
  );
}
