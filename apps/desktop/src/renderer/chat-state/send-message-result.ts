import { isRecord, parseJson, textOf } from "../../shared/records.ts";

const STATUSES = ["delivered", "queued", "refused"] as const;

/** What became of a message from one agent to another. */
export interface SendMessageResult {
  readonly status: (typeof STATUSES)[number];
  readonly deliveredTo?: { readonly agent: string; readonly chat: string };
  readonly reason?: string;
}

export function parseSendMessageResult(text: string | null | undefined): SendMessageResult | null {
  const value = parseJson(text);
  if (!isRecord(value)) return null;
  const status = STATUSES.find((known) => known === value.status);
  if (!status) return null;
  const { deliveredTo, reason } = value;
  return {
    status,
    ...(isRecord(deliveredTo) &&
      typeof deliveredTo.agent === "string" &&
      typeof deliveredTo.chat === "string" && {
        deliveredTo: { agent: deliveredTo.agent, chat: deliveredTo.chat },
      }),
    ...(typeof reason === "string" && { reason }),
  };
}

/** The name of the agent that a "send_message" call writes to, or an empty text. */
export const sendMessageRecipient = (input: unknown): string =>
  isRecord(input) ? textOf(input.to).replace(/^agent:/, "") : "";

export const sendMessageText = (input: unknown): string =>
  isRecord(input) ? textOf(input.message) : "";

export function sendMessageOutcome(result: SendMessageResult | null, to: string): string {
  if (!result) return "";
  const { status, deliveredTo, reason } = result;
  const agent = deliveredTo?.agent ?? to;
  switch (status) {
    case "delivered":
      return deliveredTo ? `Delivered · ${deliveredTo.chat}` : "Delivered";
    case "queued":
      return `Queued until ${agent} finishes`;
    case "refused": {
      const words = reason && refusalReason(reason, agent);
      return words ? `Not sent: ${words}` : "Not sent";
    }
  }
}

export function refusalReason(code: string, agent: string): string | null {
  switch (code) {
    case "messaging_off":
      return `${agent} has messaging off`;
    case "not_accepting":
      return `${agent} does not accept messages`;
    case "rate_limited":
      return "too many messages this hour";
    case "duplicate":
      return "already sent";
    case "thread_paused":
      return "the thread is paused";
    case "thread_closed":
      return "the thread is closed";
    case "recipient_queue_full":
      return `${agent} has too many messages waiting`;
    case "budget_reached":
      return `${agent} reached today's limit`;
    case "unknown_agent":
      return "no agent with that name";
    case "self":
      return "an agent cannot message itself";
    case "channel_turn":
      return "open channel";
    default:
      return null;
  }
}
