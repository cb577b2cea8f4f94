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

/** By the HQ's code; nothing for one that a newer HQ may give. */
export const refusalReason = (code: string, agent: string): string | undefined =>
  new Map([
    ["messaging_off", `${agent} has messaging off`],
    ["not_accepting", `${agent} does not accept messages`],
    ["rate_limited", "too many messages this hour"],
    ["duplicate", "already sent"],
    ["thread_paused", "the thread is paused"],
    ["thread_closed", "the thread is closed"],
    ["recipient_queue_full", `${agent} has too many messages waiting`],
    ["budget_reached", `${agent} reached today's limit`],
    ["unknown_agent", "no agent with that name"],
    ["self", "an agent cannot message itself"],
    ["channel_turn", "open channel"],
  ]).get(code);
