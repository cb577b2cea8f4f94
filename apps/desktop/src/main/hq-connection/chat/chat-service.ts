import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { bridge } from "../../../shared/bridge-contract.ts";
import type { ClientLocation } from "../../../shared/chat-commands.ts";
import {
  type ConversationRef,
  type ConversationSummary,
  UNTITLED,
} from "../../../shared/conversations.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import { aborted, bounded } from "../../lib/in-background.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { quietTimeout } from "../../lib/timers.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import { titleConversation } from "../conversations/conversation-titles.ts";
import type { ConversationChatTransport } from "../sockets/chat-transport.ts";
import { type CommandContext, createChatLines, type Line, PAGE } from "./chat-lines.ts";
import { ConversationChatSupersededError, commandRefusal } from "./chat-service-errors.ts";
import { createLineFinder } from "./line-finder.ts";

/** Once a command has gone out, its chat waits so long for the answer where nobody looks any more. */
const COMMAND_HOLD_MS = 20_000;
/** An HQ that is left, or the last thing that a quit waits for, may hang. */
const LAST_COMMANDS_MS = 3000;

export interface ChatService {
  /** Opens all further sockets to this HQ; the page has to subscribe again. */
  connect(endpoint: GatewayEndpoint): void;
  disconnect(): void;
  /** Another HQ takes this one's place: nothing that was watched or still waits goes over to it. */
  leaveHq(): void;

  /** Resolves once frames after `sinceSeq` flow, or once something newer took over. */
  subscribe(ref: ConversationRef, sinceSeq: number): Promise<void>;
  unsubscribe(ref: ConversationRef): void;
  /** The page is gone, or begins anew. What is on its way still goes out. */
  releasePage(): void;

  // Each of these waits for the HQ's acknowledgement, however long that takes.
  readonly sendMessage: BridgeApi["chatSend"];
  readonly enqueueInput: BridgeApi["chatEnqueueInput"];
  readonly editFollowUp: BridgeApi["chatEditFollowUp"];
  readonly removeFollowUp: BridgeApi["chatRemoveFollowUp"];
  readonly resumeFollowUps: BridgeApi["chatResumeFollowUps"];
  /** A message that hasn't left yet never does, and its caller is told at once. */
  readonly withdraw: BridgeApi["chatWithdraw"];

  // Nobody waits for these: what goes wrong is pushed to the page with its dispatch token.
  readonly cancel: BridgeApi["chatCancel"];
  readonly answerQuestion: BridgeApi["chatAnswerQuestion"];
  readonly cancelStep: BridgeApi["chatCancelStep"];

  /** Resolves when the HQ has heard all that was sent, or it has failed or takes too long. */
  drainBackgroundTasks(): Promise<void>;
}

/** All that pages do to a conversation, on a transport that may be replaced at any moment. */
export function createChatService(deps: {
  conversations: ConversationController;
  push: PushToPage;
  readLocation(): ClientLocation | undefined;
}): ChatService {
  const { conversations, push } = deps;
  const lines = createChatLines({ conversations, push, onRefused: pushCommandIssues });
  const { assertCurrent } = lines;
  const { settledLine, stableConversation, subscribedLine, lineOfTurn, eventually } =
    createLineFinder(lines, conversations);
  /** Messages that the HQ hasn't taken yet, by their command. */
  const sends = new Map<
    string,
    { readonly sent: Promise<unknown>; readonly withdraw: () => void }
  >();
  /** Commands on their way, and the titles of new conversations. */
  const backgroundTasks = new Set<Promise<unknown>>();

  /** Keeps a conversation open, but not without end; the answer lets go of it sooner. */
  function holdForAWhile(ref: ConversationRef) {
    const holder = Symbol("command");
    const watch = lines.hold(ref, holder);
    let stopWaiting = () => {};
    const wait = () => {
      stopWaiting = quietTimeout(() => {
        if (watch.line?.transport.isSending(ref.id)) wait();
        else lines.release(ref, holder);
      }, COMMAND_HOLD_MS);
    };
    wait();
    const letGo = () => {
      stopWaiting();
      lines.release(ref, holder);
    };
    return { giveUp: watch.giveUp, letGo };
  }

  async function holding<Outcome>(
    ref: ConversationRef,
    command: () => Promise<Outcome>,
  ): Promise<Outcome> {
    const { giveUp, letGo } = holdForAWhile(ref);
    const { promise: sent, resolve, reject } = Promise.withResolvers<Outcome>();
    command().then(resolve, reject);
    // Told late, a page that has come back by then would wait for news that it has read already.
    giveUp.add(reject);
    backgroundTasks.add(sent);
    try {
      return await sent;
    } finally {
      giveUp.delete(reject);
      backgroundTasks.delete(sent);
      letGo();
    }
  }

  /** Once it has begun to go out it isn't sent again: its page looks first whether it has come. */
  const acknowledged = <Frame>(
    ref: ConversationRef,
    command: (line: Line, conversation: ConversationSummary) => Promise<Frame>,
  ): Promise<Frame> =>
    holding(ref, async () => {
      const { line, conversation } = await eventually(ref, () => stableConversation(ref));
      try {
        return await command(line, conversation);
      } finally {
        assertCurrent(ref, line);
      }
    });

  async function sending<Frame>(
    ref: ConversationRef,
    commandId: string,
    command: (line: Line, conversation: ConversationSummary) => Promise<Frame>,
  ): Promise<Frame> {
    // A reloaded page sends its message again, as the same command, while the first may still wait.
    const earlier = sends.get(commandId);
    const withdrawal = new AbortController();
    const { signal } = withdrawal;
    const sent = Promise.race([
      acknowledged(ref, async (line, conversation) => {
        signal.throwIfAborted();
        return command(line, conversation);
      }),
      aborted(signal),
    ]);
    const withdraw = () => {
      earlier?.withdraw();
      withdrawal.abort(new Error("The message was taken back."));
      lines.watchOf(ref)?.line?.transport.withdraw(ref.id, commandId);
    };
    const own = { sent, withdraw };
    sends.set(commandId, own);
    try {
      return await sent;
    } finally {
      if (sends.get(commandId) === own) sends.delete(commandId);
    }
  }

  async function dispatch(
    context: CommandContext,
    write: (transport: ConversationChatTransport) => void,
  ): Promise<void> {
    const { conversation: ref, commandId, kind } = context;
    // Only what the HQ has taken can be stopped.
    await sends.get(commandId)?.sent.catch(() => {});
    // A stop needs no read, which might fail: the HQ ignores one that comes too late.
    const find = () => (kind === "cancel" ? subscribedLine(ref) : lineOfTurn(ref, commandId));
    const line = await find().catch(async (error) => {
      const isCutOff = error instanceof ConversationChatSupersededError;
      if (isCutOff) await eventually(ref, () => settledLine(ref));
      // A page that is still there takes an answer back, and lets the user send it again.
      if (kind === "answer" && lines.isOnPage(ref)) throw error;
      return eventually(ref, find);
    });
    assertCurrent(ref, line);
    write(line.transport);
    line.dispatched = [...line.dispatched, context];
    if (await line.transport.whenWritten(ref.id)) return;
    // The next subscription takes it along. A page that is still there sees to that, however late.
    await eventually(ref, () => subscribedLine(ref)).catch((error) => {
      if (!lines.isOnPage(ref)) throw error;
    });
  }

  function pushCommandIssues(refused: readonly CommandContext[], apiError: MobileApiError): void {
    const ambiguousCorrelation = refused.length > 1;
    for (const context of refused) {
      push(bridge.onChatCommandError, { ...context, ambiguousCorrelation, apiError });
    }
  }

  /** A superseded command ends in silence: the page began anew and asks again if it must. */
  function sendOff(
    context: CommandContext,
    write: (transport: ConversationChatTransport) => void,
  ): void {
    // A link that has died without a word takes both. The next one gets a stop again, and shows
    // whether an answer was lost.
    holdForAWhile(context.conversation);
    holding(context.conversation, () => dispatch(context, write)).catch((error) => {
      if (error instanceof ConversationChatSupersededError) return;
      pushCommandIssues([context], commandRefusal(error));
    });
  }

  function inBackground(task: Promise<void>): void {
    const ended = task.catch(() => undefined).finally(() => backgroundTasks.delete(ended));
    backgroundTasks.add(ended);
  }

  return {
    connect: lines.connect,
    disconnect: lines.disconnect,
    leaveHq: lines.leaveHq,

    async subscribe(ref, sinceSeq) {
      lines.hold(ref, PAGE);
      await lines.subscribe(ref, sinceSeq);
    },
    unsubscribe: (ref) => lines.release(ref, PAGE),
    releasePage: lines.releasePage,

    sendMessage(ref, turnId, text, images, questionAnswers, retryOf) {
      const location = deps.readLocation();
      return sending(ref, turnId, async ({ endpoint, transport }, conversation) => {
        const turn = { turnId, text, images, location, questionAnswers, retryOf };
        const frame = await transport.send(conversation, turn);
        if (conversation.title === UNTITLED) {
          inBackground(titleConversation({ endpoint, conversations }, conversation, text));
        }
        return frame;
      });
    },
    enqueueInput: (ref, request) =>
      sending(ref, request.commandId, ({ transport }, conversation) =>
        transport.enqueueInput(conversation, request),
      ),
    withdraw: (commandId) => sends.get(commandId)?.withdraw(),
    editFollowUp: (ref, request) =>
      acknowledged(ref, ({ transport }) => transport.editFollowUp(ref.id, request)),
    removeFollowUp: (ref, commandId, inputId, expectedRevision) =>
      acknowledged(ref, ({ transport }) =>
        transport.removeFollowUp(ref.id, commandId, inputId, expectedRevision),
      ),
    resumeFollowUps: (ref, commandId, expectedQueueRevision) =>
      acknowledged(ref, ({ transport }) =>
        transport.resumeFollowUps(ref.id, commandId, expectedQueueRevision),
      ),

    cancel: (conversation, turnId, localDispatchToken) =>
      sendOff(
        { conversation, commandId: turnId, kind: "cancel", localDispatchToken },
        (transport) => transport.cancel(conversation.id, turnId),
      ),
    answerQuestion: (conversation, turnId, questionId, answer, localDispatchToken) =>
      sendOff(
        { conversation, commandId: turnId, kind: "answer", localDispatchToken, questionId },
        (transport) => transport.answer(conversation.id, turnId, questionId, answer),
      ),
    // Now or never: the command names no step, and would stop a later one.
    cancelStep: (ref, turnId) => lines.watchOf(ref)?.line?.transport.cancelStep(ref.id, turnId),

    async drainBackgroundTasks() {
      const settled = async () => {
        while (backgroundTasks.size > 0) await Promise.allSettled(backgroundTasks);
      };
      await bounded(settled, undefined, LAST_COMMANDS_MS);
    },
  };
}
