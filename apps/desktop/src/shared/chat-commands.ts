import {
  frameOf,
  images,
  MOBILE_CONTRACT_VERSION,
  type OfType,
  questionAnswers,
  runId,
  time,
} from "./chat-frames.ts";
import {
  count,
  exactly,
  filledText,
  ifGiven,
  number,
  oneOf,
  optional,
  type Read,
  record,
  such,
  text,
  uuid,
} from "./reader.ts";

/** What a client writes to the chat's WebSocket. */

export const CHAT_CHANNEL_ID = "kelmora";

const shortName = such(filledText, ({ length }) => length <= 200);

const within = (most: number) => such(number, (value) => Math.abs(value) <= most);

export type ClientLocation = Read<typeof location>;
const location = exactly({
  timezone: shortName,
  utcOffsetMinutes: such(within(840), Number.isInteger),
  locale: shortName,
  region: ifGiven(such(text, ({ length }) => length === 2)),
  precise: ifGiven(
    exactly({
      latitude: within(90),
      longitude: within(180),
      accuracyMeters: count,
      capturedAt: time,
      place: ifGiven(shortName),
    }),
  ),
});

const edited = { id: uuid, conversationId: uuid, inputId: uuid, expectedRevision: count };
const written = { text, images: ifGiven(images) };
const addressee = { agentId: filledText, channelId: filledText, conversationId: uuid };

/** The commands that the HQ acknowledges with a sequenced frame or refuses. */
const commands = {
  message: record({
    id: runId,
    ...addressee,
    ...written,
    location: ifGiven(location),
    questionAnswers: optional(questionAnswers),
    retryOf: optional(text),
    resumable: oneOf([true]),
  }),
  /** A steer names the turn that the user saw running; a follow-up waits for none. */
  enqueue_input: such(
    record({
      id: uuid,
      inputId: uuid,
      ...addressee,
      ...written,
      behavior: oneOf(["steer", "auto", "followUp"]),
      expectedActiveTurnId: ifGiven(runId),
    }),
    ({ behavior, expectedActiveTurnId }) =>
      (behavior === "followUp") === (expectedActiveTurnId === undefined),
  ),
  edit_follow_up: record({ ...edited, ...written }),
  remove_follow_up: record(edited),
  resume_follow_ups: record({ id: uuid, conversationId: uuid, expectedQueueRevision: count }),
};

/** They are built from what a page passed in, so they are checked before they are written. */
export const promiseCommand = frameOf(commands);
export type PromiseCommandFrame = Read<typeof promiseCommand>;

export type MessageFrame = OfType<PromiseCommandFrame, "message">;
export type EnqueueInputFrame = OfType<PromiseCommandFrame, "enqueue_input">;
export type EditFollowUpFrame = OfType<PromiseCommandFrame, "edit_follow_up">;
export type RemoveFollowUpFrame = OfType<PromiseCommandFrame, "remove_follow_up">;
export type ResumeFollowUpsFrame = OfType<PromiseCommandFrame, "resume_follow_ups">;
export type DeliveryBehavior = EnqueueInputFrame["behavior"];

export interface HelloFrame {
  readonly type: "hello";
  readonly contractVersion: typeof MOBILE_CONTRACT_VERSION;
  readonly capabilities: readonly string[];
}

/** The first frame of every socket. */
export const clientHello = (capabilities: readonly string[]): HelloFrame => ({
  type: "hello",
  contractVersion: MOBILE_CONTRACT_VERSION,
  capabilities,
});

export interface SubscribeConversationFrame {
  readonly type: "subscribe_conversation";
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly sinceSeq: number;
}

export interface CancelFrame {
  readonly type: "cancel" | "cancel_step";
  readonly id: string;
}

export interface AnswerFrame {
  readonly type: "answer";
  readonly id: string;
  readonly questionId: string;
  readonly answer: string;
}

export interface BrowserViewStartFrame {
  readonly type: "browser_view_start";
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly maxWidth?: number;
}

export type BrowserViewInput =
  | {
      readonly kind: "pointer";
      readonly x: number;
      readonly y: number;
      readonly phase: "down" | "up" | "move";
      /** None for a move, and for a button without a name. */
      readonly button?: "left" | "middle" | "right";
    }
  | {
      readonly kind: "scroll";
      readonly x: number;
      readonly y: number;
      readonly dx: number;
      readonly dy: number;
    }
  | {
      readonly kind: "key";
      readonly key: string;
      readonly code: string;
      readonly phase: "down" | "up";
      readonly modifiers: number;
    }
  | { readonly kind: "text"; readonly text: string };

/** The live-view frames that a page builds itself and the main process only relays. */
export type RelayedClientFrame =
  | { readonly type: "browser_view_ack"; readonly id: string; readonly seq: number }
  | { readonly type: "browser_view_input"; readonly id: string; readonly input: BrowserViewInput }
  | { readonly type: "browser_view_stop"; readonly id: string };

export type MobileClientFrame =
  | HelloFrame
  | SubscribeConversationFrame
  | PromiseCommandFrame
  | CancelFrame
  | AnswerFrame
  | BrowserViewStartFrame
  | RelayedClientFrame;
