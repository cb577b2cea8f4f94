import type { ChatIpcFailure } from "../../shared/conversations.ts";
import { HQ_OFFLINE } from "../../shared/hq-away.ts";
import { isMobileApiError } from "../../shared/hq-error.ts";
import { isRecord } from "../../shared/records.ts";

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

const UNCONFIRMED = "HQ did not confirm this. Try again.";

/** The sentence to show for a failed bridge call, or for any other failure. */
export function ipcErrorMessage(error: unknown, fallback?: string): string {
  if (!(error instanceof Error)) return fallback ?? String(error);
  if (error instanceof ConversationChatSupersededError) return UNCONFIRMED;
  const sentence = error.message.replace(BRIDGE_PREFIX, "");
  if (isUnheard(error) && !isAnswerLost(error)) reasonsAway.add(sentence);
  return sentence;
}

/** Also why it is away, in whatever words it was told: the disk may have been full. */
const reasonsAway = new Set([
  "HQ is not reachable.",
  "HQ is offline",
  "The HQ does not answer yet.",
  "HQ connection unavailable",
  HQ_OFFLINE,
]);

/** Whether a sentence gives as its reason that the HQ is away. */
export const saysHqIsAway = (sentence: string): boolean =>
  reasonsAway.values().some((reason) => sentence.includes(reason));

/**
 * Whether the change that was asked for may have been made all the same: the HQ was asked, and no
 * answer came. Only the name of an error's class crosses the bridge.
 */
export const isAnswerLost = (error: unknown): boolean =>
  error instanceof Error &&
  /^Error invoking remote method '[^']*': HqAnswerLostError: /.test(error.message);

/** Whether no HQ could be asked, so that another try may tell more. */
const isUnheard = (error: unknown): boolean =>
  error instanceof Error &&
  /^Error invoking remote method '[^']*': Hq(?:AnswerLost|Unreachable)Error: /.test(error.message);

/** A command outlived the subscription it was sent under; nobody knows yet what became of it. */
export class ConversationChatSupersededError extends Error {
  override readonly name = "ConversationChatSupersededError";

  constructor() {
    super("Conversation subscription changed before the command was acknowledged");
  }
}

export function isChatIpcFailure(value: unknown): value is ChatIpcFailure {
  return (
    isRecord(value) &&
    value.orvantaChatIpcFailure === true &&
    isRecord(value.error) &&
    typeof value.error.message === "string"
  );
}

/** Throws the error that a failed chat call stands for: own fields of an error don't cross the bridge. */
export function unwrapChatIpcResult({ error }: ChatIpcFailure): never {
  if (error.kind === "superseded") throw new ConversationChatSupersededError();
  const { apiError } = error;
  throw Object.assign(
    new Error(error.message),
    isMobileApiError(apiError, { allowBlankError: true }) && { apiError },
  );
}
