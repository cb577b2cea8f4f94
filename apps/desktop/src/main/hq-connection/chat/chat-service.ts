import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { bridge } from "../../../shared/bridge-contract.ts";
import type { ClientLocation } from "../../../shared/chat-frames.ts";
import {
  type ConnectionIssue,
  type ConversationRef,
  type ConversationSummary,
  UNTITLED,
} from "../../../shared/conversations.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import {
  ChatTransportError,
  ConversationChatCommandError,
} from "../../../shared/wire/chat-errors.ts";
import { bounded } from "../../lib/bounded.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { quietDelay, quietTimeout } from "../../lib/timers.ts";
import { chatConnection, type GatewayEndpoint } from "../active-hq/endpoint.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import { ConversationRepositoryOfflineError } from "../conversations/conversation-repository.ts";
import { titleConversation } from "../conversations/conversation-titles.ts";
import { failureSentence } from "../management/told-failure.ts";
import {
  type ConversationChatTransport,
  createConversationChatTransport,
  type UndeliveredByConversation,
} from "../sockets/chat-transport.ts";
import {
  ConversationChatSupersededError,
  ConversationReadOnlyError,
  commandRefusal,
  NotSubscribedError,
} from "./chat-service-errors.ts";
import {
  type CommandContext,
  type CommandDispatches,
  createCommandDispatches,
} from "./command-dispatches.ts";

const RESUBSCRIPTION_MS = 5000;
/** So long a chat that nobody looks at any more waits for the HQ to answer a command. */
const COMMAND_HOLD_MS = 20_000;
/** An HQ that is left, or the last thing that a quit waits for, may hang. */
const LAST_COMMANDS_MS = 3000;

/** A page, by the identity that it keeps over a reload. */
type PageId = number;

export interface ChatService {
  /** Opens all further sockets to this HQ; pages have to subscribe again. */
  connect(endpoint: GatewayEndpoint): void;
  disconnect(): void;
  /** Another HQ takes this one's place: nothing that was watched or still waits goes over to it. */
  leaveHq(): void;

  /** Resolves once frames after `sinceSeq` flow, or once something newer took over. */
  subscribe(ref: ConversationRef, sinceSeq: number, holder: PageId): Promise<void>;
  /** The socket closes when the last page lets go. */
  unsubscribe(ref: ConversationRef, holder: PageId): void;
  releaseConversationWatches(holder: PageId): void;
  /** There is no page any more. What is on its way still goes out. */
  releaseAllConversationWatches(): void;

  // Each of these waits for the HQ's acknowledgement, however long that takes.
  readonly sendMessage: BridgeApi["chatSend"];
  readonly enqueueInput: BridgeApi["chatEnqueueInput"];
  readonly editFollowUp: BridgeApi["chatEditFollowUp"];
  readonly removeFollowUp: BridgeApi["chatRemoveFollowUp"];
  readonly resumeFollowUps: BridgeApi["chatResumeFollowUps"];
  /** For a page that began anew while its message was on its way. */
  readonly arrives: BridgeApi["chatArrives"];

  // Nobody waits for these: what goes wrong is pushed to the page with its dispatch token.
  readonly cancel: BridgeApi["chatCancel"];
  readonly answerQuestion: BridgeApi["chatAnswerQuestion"];
  readonly cancelStep: BridgeApi["chatCancelStep"];

  /** Resolves when the HQ has heard all that was sent, or it has failed or takes too long. */
  drainBackgroundTasks(): Promise<void>;
}

/**
 * Everything that belongs to one transport. A new transport starts with a new record, so that work
 * which began on an earlier one can't touch it.
 */
interface Line {
  readonly endpoint: GatewayEndpoint;
  readonly transport: ConversationChatTransport;
  /** Conversations whose socket is subscribed, or why it was given up. */
  readonly sockets: Map<string, "subscribed" | ChatTransportError>;
  /** The newest subscription under way; commands wait for it. */
  readonly subscribing: Map<string, Promise<void>>;
  /** Conversations that pages watched before this line, until they subscribe to them on it. */
  readonly awaited: ReadonlyMap<string, AwaitedPage>;
  readonly dispatches: CommandDispatches;
}

interface AwaitedPage {
  readonly subscribed: Promise<void>;
  readonly end: () => void;
}

/**
 * What outlives the transports: who has a conversation open. Once the last one lets go, what was under
 * way is void, and whoever opens it next begins a new watch.
 */
interface Watch {
  /** Pages, and commands on their way: whoever sends one may leave the chat before it is out. */
  readonly holders: Set<PageId | symbol>;
  /** Grows with every subscription: only the newest one counts. */
  attempt: number;
  /** Fail the commands that are on their way, once the last one has let go. */
  readonly giveUp: Set<(error: Error) => void>;
}

/** The line and the watch on which a command started. */
interface TransportSnapshot {
  readonly line: Line;
  readonly watch: Watch;
}

interface Ready extends TransportSnapshot {
  readonly conversation: ConversationSummary;
}

/** All that pages do to a conversation, on a transport that may be replaced at any moment. */
export function createChatService(deps: {
  conversations: ConversationController;
  push: PushToPage;
  readLocation(): ClientLocation | undefined;
}): ChatService {
  const { conversations, push } = deps;
  const watches = new Map<string, Watch>();
  /** Messages that the HQ hasn't taken yet, by their turn or input. */
  const sends = new Map<string, Promise<unknown>>();
  /** Commands on their way, and the titles of new conversations. */
  const backgroundTasks = new Set<Promise<unknown>>();
  let current: Line | undefined;
  /** Waits here while there is no transport. */
  let undelivered: UndeliveredByConversation = new Map();

  function hold({ id }: ConversationRef, holder: PageId | symbol): Watch {
    const watch = watches.get(id) ?? { holders: new Set(), attempt: 0, giveUp: new Set() };
    watches.set(id, watch);
    watch.holders.add(holder);
    return watch;
  }

  function start({ id }: ConversationRef): TransportSnapshot {
    const watch = watches.get(id);
    if (!current) throw new ConversationRepositoryOfflineError();
    if (!watch) throw new ConversationChatSupersededError();
    return { line: current, watch };
  }

  const isCurrent = ({ id }: ConversationRef, { line, watch }: TransportSnapshot) =>
    line === current && watch === watches.get(id);

  function assertCurrent(ref: ConversationRef, started: TransportSnapshot): void {
    if (!isCurrent(ref, started)) throw new ConversationChatSupersededError();
  }

  async function requireWritableGatewayConversation(
    ref: ConversationRef,
  ): Promise<ConversationSummary> {
    const conversation = await conversations.find(ref);
    if (!conversation) throw new Error(`Conversation "${ref.id}" not found`);
    if (conversation.offline) throw new ConversationRepositoryOfflineError();
    if (conversation.readOnly) throw new ConversationReadOnlyError();
    return conversation;
  }

  /** The line once no subscription is under way on it. */
  async function settledLine(ref: ConversationRef): Promise<TransportSnapshot> {
    const started = start(ref);
    const { line, watch } = started;
    while (line.subscribing.has(ref.id)) {
      const { attempt } = watch;
      await line.subscribing.get(ref.id)?.catch((error) => {
        assertCurrent(ref, started);
        if (watch.attempt === attempt) throw error;
      });
      assertCurrent(ref, started);
    }
    return started;
  }

  /** The conversation as it is with no subscription running or starting meanwhile. */
  async function stableConversation(ref: ConversationRef): Promise<Ready> {
    for (;;) {
      const started = await settledLine(ref);
      const { attempt } = started.watch;
      const conversation = await requireWritableGatewayConversation(ref);
      assertCurrent(ref, started);
      if (started.watch.attempt === attempt) return { ...started, conversation };
    }
  }

  async function runningTurn(ref: ConversationRef, turnId: string): Promise<Ready> {
    const found = await stableConversation(ref);
    if (found.conversation.activeTurnId === turnId) return found;
    throw new Error(`Conversation "${ref.id}" does not have active turn "${turnId}"`);
  }

  /**
   * After the HQ was reached anew, a page that held the conversation subscribes to it again. Where it
   * has left since, its command does so.
   */
  async function onceHeldAgain(ref: ConversationRef): Promise<void> {
    const started = start(ref);
    const { awaited, subscribing, sockets } = started.line;
    const page = awaited.get(ref.id);
    await page?.subscribed;
    assertCurrent(ref, started);
    const isLinked = sockets.has(ref.id) || subscribing.has(ref.id);
    if (page && !isLinked && !isOnPage(started.watch)) await link(ref);
    assertCurrent(ref, started);
  }

  /** As long as nothing has gone out, a command may move on to the line that replaces its own. */
  async function eventually<Found>(ref: ConversationRef, find: () => Promise<Found>) {
    const watch = watches.get(ref.id);
    for (;;) {
      const line = current;
      try {
        await onceHeldAgain(ref);
        return await find();
      } catch (error) {
        const isReplaced = line !== current && watch === watches.get(ref.id);
        if (!isReplaced) throw error;
      }
    }
  }

  /** Keeps a conversation open, but not without end; the answer lets go of it sooner. */
  function holdForAWhile(ref: ConversationRef) {
    const holder = Symbol("command");
    const { giveUp } = hold(ref, holder);
    const stopWaiting = quietTimeout(() => release(ref.id, holder), COMMAND_HOLD_MS);
    const letGo = () => {
      stopWaiting();
      release(ref.id, holder);
    };
    return { giveUp, letGo };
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

  type Command<Frame> = (line: Line, conversation: ConversationSummary) => Promise<Frame>;

  /** Runs a command on the line it started on; if that changed, no outcome counts. */
  async function onOneLine<Frame>(ref: ConversationRef, command: Command<Frame>): Promise<Frame> {
    const started = await eventually(ref, () => stableConversation(ref));
    try {
      return await command(started.line, started.conversation);
    } finally {
      assertCurrent(ref, started);
    }
  }

  /**
   * Sends again what was `cutOff` as the HQ was reached anew: that runs a repeat only once. Unless the HQ
   * refuses it, nobody knows what became of the first one.
   */
  async function untilTaken<Frame>(
    ref: ConversationRef,
    command: Command<Frame>,
    cutOff?: ConversationChatSupersededError,
  ): Promise<Frame> {
    const watch = watches.get(ref.id);
    try {
      return await onOneLine(ref, command);
    } catch (error) {
      if (error instanceof ConversationChatCommandError) throw error;
      if (!(error instanceof ConversationChatSupersededError)) throw cutOff ?? error;
      if (!current || watch !== watches.get(ref.id)) throw error;
      return untilTaken(ref, command, error);
    }
  }

  const acknowledged = <Frame>(ref: ConversationRef, command: Command<Frame>): Promise<Frame> =>
    holding(ref, () => untilTaken(ref, command));

  async function sending<Frame>(inputId: string, sent: Promise<Frame>): Promise<Frame> {
    sends.set(inputId, sent);
    try {
      return await sent;
    } finally {
      sends.delete(inputId);
    }
  }

  /** For commands whose refusal could only come back over a live socket. */
  async function subscribed<Found extends TransportSnapshot>(
    { id }: ConversationRef,
    finding: Promise<Found>,
  ): Promise<Found> {
    const found = await finding;
    const socket = found.line.sockets.get(id);
    if (socket !== "subscribed") throw new NotSubscribedError(socket);
    return found;
  }

  async function dispatch(
    context: CommandContext,
    write: (transport: ConversationChatTransport) => void,
  ): Promise<void> {
    const { conversation: ref, commandId, kind } = context;
    // Only what the HQ has taken can be stopped.
    await sends.get(commandId)?.catch(() => {});
    // A stop needs no read, which might fail: the HQ ignores one that comes too late.
    const find = () => (kind === "cancel" ? settledLine(ref) : runningTurn(ref, commandId));
    const started = await subscribed(ref, find()).catch(async (error) => {
      const isCutOff = error instanceof ConversationChatSupersededError;
      if (isCutOff) await eventually(ref, () => settledLine(ref));
      // A page that is still there takes an answer back, and lets the user send it again.
      if (kind === "answer" && isOnPage(watches.get(ref.id))) throw error;
      return subscribed(ref, eventually(ref, find));
    });
    assertCurrent(ref, started);
    const { transport, dispatches } = started.line;
    write(transport);
    dispatches.add(context);
    if (await transport.whenWritten(ref.id)) return;
    // The next subscription takes it along. A page that is still there sees to that, however late.
    const next = eventually(ref, () => settledLine(ref));
    await subscribed(ref, next).catch((error) => {
      if (!isOnPage(watches.get(ref.id))) throw error;
    });
  }

  function pushCommandIssue(
    context: CommandContext,
    apiError: MobileApiError,
    ambiguousCorrelation = false,
  ): void {
    push(bridge.onChatCommandError, { ...context, ambiguousCorrelation, apiError });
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
      pushCommandIssue(context, commandRefusal(error));
    });
  }

  async function stopStep(ref: ConversationRef, turnId: string): Promise<void> {
    const finding = eventually(ref, () => stableConversation(ref));
    const started = await subscribed(ref, finding);
    if (started.conversation.activeTurnId !== turnId) return;
    assertCurrent(ref, started);
    started.line.transport.cancelStep(ref.id, turnId);
  }

  async function subscribe(ref: ConversationRef, sinceSeq: number, holder: PageId): Promise<void> {
    hold(ref, holder);
    await link(ref, sinceSeq);
  }

  async function link(ref: ConversationRef, sinceSeq?: number): Promise<void> {
    const started = start(ref);
    const { line, watch } = started;
    watch.attempt += 1;
    const { attempt } = watch;
    const isNewest = () => isCurrent(ref, started) && watch.attempt === attempt;

    const open = async () => {
      const conversation = await requireWritableGatewayConversation(ref);
      if (!isNewest()) return;
      line.dispatches.keepOnly(ref.id, conversation.activeTurnId);
      line.sockets.delete(ref.id);
      await line.transport.open(conversation, sinceSeq ?? conversation.lastSeq);
      if (!isNewest()) return;
      // Its socket may have failed again before this heard that it was subscribed.
      const failure = line.sockets.get(ref.id);
      if (failure instanceof ChatTransportError) throw failure;
      line.sockets.set(ref.id, "subscribed");
    };

    const opening = open();
    line.subscribing.set(ref.id, opening);
    line.awaited.get(ref.id)?.end();
    try {
      await opening;
    } catch (error) {
      if (isNewest()) throw error;
    } finally {
      if (line.subscribing.get(ref.id) === opening) line.subscribing.delete(ref.id);
    }
  }

  function release(id: string, holder: PageId | symbol): void {
    const watch = watches.get(id);
    if (!watch?.holders.delete(holder)) return;
    if (!isOnPage(watch)) current?.awaited.get(id)?.end();
    if (watch.holders.size > 0) return;
    watches.delete(id);
    for (const fail of watch.giveUp) fail(new ConversationChatSupersededError());
    current?.sockets.delete(id);
    current?.dispatches.forget(id);
    current?.transport.closeConversation(id);
  }

  function releaseAll(isLeft: (holder: PageId | symbol) => boolean): void {
    for (const [id, { holders }] of watches) {
      for (const holder of holders) if (isLeft(holder)) release(id, holder);
    }
  }

  /** A page that watches a conversation follows to a new line; what it sends on the way waits. */
  function awaitedPages(): Line["awaited"] {
    return new Map(
      [...watches].map(([id, watch]) => {
        const ended = new AbortController();
        if (!isOnPage(watch)) ended.abort();
        const subscribed = quietDelay(RESUBSCRIPTION_MS, ended.signal);
        return [id, { subscribed, end: () => ended.abort() }];
      }),
    );
  }

  function newLine(endpoint: GatewayEndpoint): Line {
    const line: Line = {
      endpoint,
      transport: createConversationChatTransport(chatConnection(endpoint), undelivered, {
        onFrame: (frame) => push(bridge.onChatFrame, frame),
        onBrowserSession: (frame) => push(bridge.onChatBrowserSession, frame),
        onSubagentProgress: (frame) => push(bridge.onChatSubagentProgress, frame),
        onCommandError(id, error) {
          const { commandId, apiError } = error;
          const refused = line.dispatches.takeRefused(id, commandId, apiError.details?.questionId);
          for (const context of refused) {
            pushCommandIssue(context, error.apiError, refused.length > 1);
          }
        },
        onConnectionError(id, error) {
          console.warn("[chat] gave up the socket of a conversation:", error.message);
          line.dispatches.forget(id);
          line.sockets.set(id, error);
          push(bridge.onChatConnectionError, connectionIssue(id, error));
        },
      }),
      sockets: new Map(),
      subscribing: new Map(),
      awaited: awaitedPages(),
      dispatches: createCommandDispatches(),
    };
    return line;
  }

  function disconnect(): void {
    const ended = current;
    current = undefined;
    if (!ended) return;
    undelivered = ended.transport.closeAll();
    for (const { end } of ended.awaited.values()) end();
  }

  function inBackground(task: Promise<void>): void {
    const ended = task.catch(() => undefined).finally(() => backgroundTasks.delete(ended));
    backgroundTasks.add(ended);
  }

  return {
    connect(endpoint) {
      disconnect();
      current = newLine(endpoint);
    },
    disconnect,
    leaveHq() {
      releaseAll(() => true);
      disconnect();
      undelivered = new Map();
    },

    subscribe,
    unsubscribe: (ref, holder) => release(ref.id, holder),
    releaseConversationWatches: (page) => releaseAll((holder) => holder === page),
    releaseAllConversationWatches: () => releaseAll(isPage),

    sendMessage(ref, turnId, text, images, questionAnswers, retryOf) {
      const location = deps.readLocation();
      const sent = acknowledged(ref, async ({ endpoint, transport }, conversation) => {
        const turn = { turnId, text, images, location, questionAnswers, retryOf };
        const frame = await transport.send(conversation, turn);
        if (conversation.title === UNTITLED) {
          inBackground(titleConversation({ endpoint, conversations }, conversation, text));
        }
        return frame;
      });
      return sending(turnId, sent);
    },
    enqueueInput(ref, request) {
      const sent = acknowledged(ref, ({ transport }, conversation) =>
        transport.enqueueInput(conversation, request),
      );
      return sending(request.inputId, sent);
    },
    arrives: (inputId) =>
      sends.get(inputId)?.then(
        () => true,
        () => false,
      ) ?? Promise.resolve(false),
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
    cancelStep(ref, turnId) {
      holding(ref, () => stopStep(ref, turnId)).catch((error) => {
        if (error instanceof ConversationChatSupersededError) return;
        console.warn("[chat] stop step failed:", error);
      });
    },

    async drainBackgroundTasks() {
      const settled = async () => {
        while (backgroundTasks.size > 0) await Promise.allSettled(backgroundTasks);
      };
      await bounded(settled, undefined, LAST_COMMANDS_MS);
    },
  };
}

const isPage = (holder: PageId | symbol): boolean => typeof holder === "number";

const isOnPage = (watch: Watch | undefined): boolean => [...(watch?.holders ?? [])].some(isPage);

function connectionIssue(id: string, error: ChatTransportError): ConnectionIssue {
  const { kind, retryable, retryAfterMs, closeCode } = error;
  return {
    conversation: { id, origin: "gateway" },
    kind,
    message: failureSentence(error),
    retryable,
    ...(retryAfterMs === undefined ? {} : { retryAfterMs }),
    ...(closeCode === undefined ? {} : { closeCode }),
  };
}
