import {
  type HelloFrame,
  MOBILE_CONTRACT_VERSION,
  type MobileClientFrame,
  type PromiseCommandFrame,
} from "../chat-frames.ts";
import { isNonemptyString, isRecord, isUuid } from "../records.ts";
import {
  allOf,
  type Check,
  having,
  isMobileLegacyRunId,
  isNonnegativeSafeInteger,
  isText,
  oneOf,
} from "./checks.ts";
import { isClientLocation, isImages } from "./records.ts";

/** The first frame of every socket. */
export const clientHello = (capabilities: readonly string[]): HelloFrame => ({
  type: "hello",
  contractVersion: MOBILE_CONTRACT_VERSION,
  capabilities,
});

/** Commands are built from what a page passed in, so they are checked before they are written. */
export function isValidPromiseCommandFrame(frame: MobileClientFrame): frame is PromiseCommandFrame {
  return Object.hasOwn(commands, frame.type) && commands[frame.type as CommandType](frame);
}

type CommandType = PromiseCommandFrame["type"];

/** A steer names the turn that the user saw running; a follow-up waits for none. */
const behavior: Check = (frame) =>
  isRecord(frame) &&
  (frame.behavior === "followUp"
    ? frame.expectedActiveTurnId === undefined
    : oneOf(["steer", "auto"])(frame.behavior) && isMobileLegacyRunId(frame.expectedActiveTurnId));

const commands: Readonly<Record<CommandType, Check>> = {
  message: having(
    {
      id: isMobileLegacyRunId,
      agentId: isNonemptyString,
      channelId: isNonemptyString,
      conversationId: isUuid,
      text: isText,
      resumable: oneOf([true]),
    },
    { location: isClientLocation, images: isImages },
  ),
  enqueue_input: allOf(
    having(
      {
        id: isUuid,
        inputId: isUuid,
        agentId: isNonemptyString,
        channelId: isNonemptyString,
        conversationId: isUuid,
        text: isText,
      },
      { images: isImages },
    ),
    behavior,
  ),
  edit_follow_up: having(
    {
      id: isUuid,
      conversationId: isUuid,
      inputId: isUuid,
      expectedRevision: isNonnegativeSafeInteger,
      text: isText,
    },
    { images: isImages },
  ),
  remove_follow_up: having({
    id: isUuid,
    conversationId: isUuid,
    inputId: isUuid,
    expectedRevision: isNonnegativeSafeInteger,
  }),
  resume_follow_ups: having({
    id: isUuid,
    conversationId: isUuid,
    expectedQueueRevision: isNonnegativeSafeInteger,
  }),
};
