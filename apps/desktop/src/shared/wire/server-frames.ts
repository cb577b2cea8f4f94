import {
  BROWSER_VIEW_CONTROLS,
  BROWSER_VIEW_ERROR_CODES,
  BROWSER_VIEW_STOP_REASONS,
  CONVERSATION_KINDS,
  CONVERSATION_MESSAGE_ORIGINS,
  MOBILE_CONTRACT_VERSION,
  type MobileServerFrame,
  RUN_OUTCOMES,
} from "../chat-frames.ts";
import { isApiErrorCode } from "../hq-error.ts";
import { isNonemptyString, isRecord, isUuid } from "../records.ts";
import { protocolError } from "./chat-errors.ts";
import {
  allOf,
  type Check,
  exactly,
  having,
  isFlag,
  isMobileLegacyRunId,
  isNonnegativeSafeInteger,
  isText,
  oneOf,
  textUpTo,
  wholeNumber,
} from "./checks.ts";
import { isPendingInput, isProviderFailure } from "./records.ts";

/**
 * Reads the parsed JSON of one message from the HQ. A frame with a key that isn't listed here
 * fails as a whole: the HQ then speaks another contract, and guessing could lose or double text.
 */
export function parseMobileServerFrame(value: unknown): MobileServerFrame {
  if (!isRecord(value) || !isFrameType(value.type) || !frames[value.type](value)) {
    throw protocolError();
  }
  return value as unknown as MobileServerFrame;
}

type FrameType = MobileServerFrame["type"];

const isFrameType = (type: unknown): type is FrameType =>
  typeof type === "string" && Object.hasOwn(frames, type);

const type: Check = () => true;

const runKeys = {
  type,
  id: isMobileLegacyRunId,
  conversationId: isUuid,
  runId: isMobileLegacyRunId,
  segmentTurnId: isMobileLegacyRunId,
  seq: isNonnegativeSafeInteger,
};

/** A run's frames repeat the run id as their own. */
const runFrame = (required: Record<string, Check>, optional?: Record<string, Check>): Check =>
  allOf(
    exactly({ ...runKeys, ...required }, optional),
    (value) => isRecord(value) && value.id === value.runId,
  );

const inputKeys = {
  type,
  id: isUuid,
  conversationId: isUuid,
  seq: isNonnegativeSafeInteger,
  queueRevision: isNonnegativeSafeInteger,
  input: isPendingInput,
};

const inputTransition = exactly(inputKeys);

const queueTransition = exactly(
  {
    type,
    conversationId: isUuid,
    seq: isNonnegativeSafeInteger,
    queueRevision: isNonnegativeSafeInteger,
    queuePaused: isFlag,
    pendingFollowUpCount: isNonnegativeSafeInteger,
  },
  { id: isUuid },
);

const viewKeys = { type, id: isNonemptyString };
const viewControl = oneOf(BROWSER_VIEW_CONTROLS);

const voice = allOf(
  having({ id: isNonemptyString }),
  (value) => isRecord(value) && !Object.hasOwn(value, "seq"),
);

const frames: Readonly<Record<FrameType, Check>> = {
  hello_ack: exactly({ type, contractVersion: oneOf([MOBILE_CONTRACT_VERSION]) }),
  conversation_subscribed: exactly({
    type,
    id: isUuid,
    conversationId: isUuid,
    throughSeq: isNonnegativeSafeInteger,
  }),
  command_rejected: exactly(
    {
      type,
      id: isMobileLegacyRunId,
      code: isApiErrorCode,
      error: isNonemptyString,
      retryable: isFlag,
    },
    { conversationId: isUuid, details: isRecord },
  ),

  accepted: runFrame(
    { userMessageId: isUuid, assistantMessageId: isUuid, revision: isNonnegativeSafeInteger },
    {
      origin: oneOf(CONVERSATION_MESSAGE_ORIGINS),
      kind: oneOf(CONVERSATION_KINDS),
      requestId: textUpTo(256),
      retryOf: textUpTo(256),
    },
  ),
  event: runFrame({ event: having({ type: isNonemptyString }) }),
  done: runFrame({ outcome: oneOf(RUN_OUTCOMES) }),
  error: runFrame(
    { error: isNonemptyString },
    { code: isApiErrorCode, retryable: isFlag, providerFailure: isProviderFailure },
  ),

  input_accepted: inputTransition,
  input_updated: inputTransition,
  input_removed: inputTransition,
  input_failed: inputTransition,
  input_delivered: exactly({
    ...inputKeys,
    runId: isMobileLegacyRunId,
    segmentTurnId: isUuid,
    userMessageId: isUuid,
    assistantMessageId: isUuid,
  }),
  queue_paused: queueTransition,
  queue_resumed: queueTransition,

  browser_session: exactly(
    {
      type,
      id: isUuid,
      agentId: isNonemptyString,
      conversationId: isUuid,
      state: oneOf(["open", "closed"]),
    },
    { profile: isText },
  ),
  subagent_progress: exactly({
    type,
    id: isNonemptyString,
    conversationId: isNonemptyString,
    runId: isNonemptyString,
    event: exactly(
      {
        type: oneOf(["subagent_progress"]),
        subagentId: isNonemptyString,
        status: oneOf(["running", "waiting_input"]),
        toolCallCount: wholeNumber,
        elapsedMs: wholeNumber,
      },
      { detail: isText, question: isText },
    ),
  }),

  browser_view_started: exactly({
    ...viewKeys,
    width: isNonnegativeSafeInteger,
    height: isNonnegativeSafeInteger,
    url: isText,
    title: isText,
    control: viewControl,
  }),
  browser_view_frame: exactly({
    ...viewKeys,
    seq: isNonnegativeSafeInteger,
    data: isNonemptyString,
    width: isNonnegativeSafeInteger,
    height: isNonnegativeSafeInteger,
  }),
  browser_view_state: exactly(
    { ...viewKeys, url: isText, title: isText, control: viewControl },
    { dialog: isText },
  ),
  browser_view_stopped: exactly({ ...viewKeys, reason: oneOf(BROWSER_VIEW_STOP_REASONS) }),
  browser_view_error: exactly({
    ...viewKeys,
    code: oneOf(BROWSER_VIEW_ERROR_CODES),
    error: isNonemptyString,
  }),

  // The application has no voice exchange; it only has to let these pass.
  voice_state: voice,
  voice_transcript: voice,
  voice_error: voice,
  voice_stopped: voice,
  voice_speech: having({ id: isNonemptyString, seq: isNonnegativeSafeInteger }),
};
