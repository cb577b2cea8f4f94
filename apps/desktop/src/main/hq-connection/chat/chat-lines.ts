import { bridge } from "../../../shared/bridge-contract.ts";
import type { ChatTransportError } from "../../../shared/chat-errors.ts";
import type {
  CommandIssue,
  ConnectionIssue,
  ConversationRef,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { quietDelay } from "../../lib/timers.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import { ConversationRepositoryOfflineError } from "../conversations/conversation-repository.ts";
import { failureSentence } from "../management/told-failure.ts";
import {
  type ConversationChatTransport,
  createConversationChatTransport,
  type UndeliveredByConversation,
} from "../sockets/chat-transport.ts";
import {
  ConversationChatSupersededError,
  ConversationReadOnlyError,
} from "./chat-service-errors.ts";

const RESUBSCRIPTION_MS = 5000;

/** What a page told about a stop or an answer, to recognise its refusal by. */
export type CommandContext = Omit<CommandIssue, "ambiguousCorrelation" | "apiError">;

/**
 * Holds a conversation open for the page. A command on its way does so by itself: the user may leave
 * the chat before it is out.
 */
export const PAGE = Symbol("page");

/** The HQ as it was reached last. */
interface Connection {
  readonly endpoint: GatewayEndpoint;
  readonly transport: ConversationChatTransport;
}

/**
 * An open conversation's way to the HQ. Once that is reached anew, or the conversation is opened anew, it
 * has another one, so that work which began earlier can't touch it.
 */
export interface Line extends Connection {
  /** Grows with every subscription: only the newest one counts. */
  attempt: number;
  /** The newest subscription under way; commands wait for it. */
  subscribing?: Promise<void>;
  /** Whether its socket is subscribed, or why it was given up. */
  socket?: "subscribed" | ChatTransportError;
  /** A page watched the conversation when the HQ was reached anew, and has yet to subscribe to it. */
  readonly awaited?: AwaitedPage;
  /** Stops and answers that went out: the HQ only tells of those that it refuses. */
  dispatched: readonly CommandContext[];
}

interface AwaitedPage {
  /** Ends when it has, when it has left, or when it takes too long. */
  readonly subscribed: Promise<void>;
  readonly end: () => void;
}

/**
 * Who has a conversation open, which outlives the lines. Once the last holder lets go, what was
 * under way is void, and the next one begins a new watch.
 */
interface Watch {
  readonly holders: Set<symbol>;
  /** Fail the commands that are on their way, once the last one has let go. */
  readonly giveUp: Set<(error: Error) => void>;
  /** None while no HQ can be reached. */
  line: Line | undefined;
}

export type ChatLines = ReturnType<typeof createChatLines>;

/** The conversations that are open, each with its line to the HQ. */
export function createChatLines(deps: {
  conversations: ConversationController;
  push: PushToPage;
  onRefused(refused: readonly CommandContext[], error: MobileApiError): void;
}) {
  const { push } = deps;
  const watches = new Map<string, Watch>();
  let current: Connection | undefined;
  /** Waits here while there is no connection. */
  let undelivered: UndeliveredByConversation = new Map();

  const newLine = (awaited?: AwaitedPage): Line | undefined =>
    current && { ...current, attempt: 0, awaited, dispatched: [] };

  const lineOf = ({ id }: Pick<ConversationRef, "id">) => watches.get(id)?.line;

  function hold({ id }: ConversationRef, holder: symbol): Watch {
    const watch = watches.get(id) ?? { holders: new Set(), giveUp: new Set(), line: newLine() };
    watches.set(id, watch);
    watch.holders.add(holder);
    return watch;
  }

  function release({ id }: Pick<ConversationRef, "id">, holder: symbol): void {
    const watch = watches.get(id);
    if (!watch?.holders.delete(holder)) return;
    if (!isOnPage(watch)) watch.line?.awaited?.end();
    if (watch.holders.size > 0) return;
    watches.delete(id);
    for (const fail of watch.giveUp) fail(new ConversationChatSupersededError());
    current?.transport.closeConversation(id);
  }

  function start(ref: ConversationRef): Line {
    if (!current) throw new ConversationRepositoryOfflineError();
    const line = lineOf(ref);
    if (!line) throw new ConversationChatSupersededError();
    return line;
  }

  /** Resolves once frames after `sinceSeq` flow, or once something newer took over. */
  async function subscribe(ref: ConversationRef, sinceSeq?: number): Promise<void> {
    const line = start(ref);
    line.attempt += 1;
    const { attempt } = line;
    const isNewest = () => line === lineOf(ref) && line.attempt === attempt;

    const open = async () => {
      const conversation = await requireWritableGatewayConversation(deps.conversations, ref);
      if (!isNewest()) return;
      line.socket = undefined;
      await line.transport.open(conversation, sinceSeq ?? conversation.lastSeq);
      if (!isNewest()) return;
      // The socket may have failed again before this heard that it was subscribed.
      if (line.socket) throw line.socket;
      line.socket = "subscribed";
    };

    const opening = open();
    line.subscribing = opening;
    line.awaited?.end();
    try {
      await opening;
    } catch (error) {
      if (isNewest()) throw error;
    } finally {
      if (line.subscribing === opening) line.subscribing = undefined;
    }
  }

  const newTransport = (endpoint: GatewayEndpoint): ConversationChatTransport =>
    createConversationChatTransport(endpoint, undelivered, {
      onFrame: (frame) => push(bridge.onChatFrame, frame),
      onBrowserSession: (frame) => push(bridge.onChatBrowserSession, frame),
      onSubagentProgress: (frame) => push(bridge.onChatSubagentProgress, frame),
      onCommandError(id, { commandId, apiError }) {
        const line = lineOf({ id });
        if (!line) return;
        // A refusal may name nothing but the run.
        const { questionId } = apiError.details ?? {};
        const isRefused = (sent: CommandContext) =>
          sent.commandId === commandId &&
          (questionId === undefined || sent.questionId === questionId);
        const refused = line.dispatched.filter(isRefused);
        line.dispatched = line.dispatched.filter((sent) => !isRefused(sent));
        deps.onRefused(refused, apiError);
      },
      onConnectionError(id, error) {
        console.warn("[chat] gave up the socket of a conversation:", error.message);
        const line = lineOf({ id });
        if (line) {
          line.socket = error;
          line.dispatched = [];
        }
        push(bridge.onChatConnectionError, connectionIssue(id, error));
      },
    });

  function disconnect(): void {
    if (!current) return;
    undelivered = current.transport.closeAll();
    current = undefined;
    for (const watch of watches.values()) {
      watch.line?.awaited?.end();
      watch.line = undefined;
    }
  }

  return {
    connect(endpoint: GatewayEndpoint): void {
      disconnect();
      current = { endpoint, transport: newTransport(endpoint) };
      for (const watch of watches.values()) {
        watch.line = newLine(isOnPage(watch) ? awaitPage() : undefined);
      }
    },
    disconnect,
    leaveHq(): void {
      for (const [id, { holders }] of watches) {
        for (const holder of holders) release({ id }, holder);
      }
      disconnect();
      undelivered = new Map();
    },

    hold,
    release,
    releasePage(): void {
      for (const id of watches.keys()) release({ id }, PAGE);
    },
    subscribe,

    start,
    assertCurrent(ref: ConversationRef, line: Line): void {
      if (line !== lineOf(ref)) throw new ConversationChatSupersededError();
    },
    watchOf: ({ id }: ConversationRef) => watches.get(id),
    isOnPage: ({ id }: ConversationRef) => isOnPage(watches.get(id)),
  };
}

export async function requireWritableGatewayConversation(
  conversations: ConversationController,
  ref: ConversationRef,
): Promise<ConversationSummary> {
  const conversation = await conversations.find(ref);
  if (!conversation) throw new Error(`Conversation "${ref.id}" not found`);
  if (conversation.offline) throw new ConversationRepositoryOfflineError();
  if (conversation.status === "archived") throw new ConversationReadOnlyError();
  return conversation;
}

/** A page that watches a conversation follows to a new line; what it sends on the way waits. */
function awaitPage(): AwaitedPage {
  const ended = new AbortController();
  const subscribed = quietDelay(RESUBSCRIPTION_MS, ended.signal);
  return { subscribed, end: () => ended.abort() };
}

const isOnPage = (watch: Watch | undefined): boolean => watch?.holders.has(PAGE) === true;

function connectionIssue(id: string, error: ChatTransportError): ConnectionIssue {
  const { kind, retryable, retryAfterMs, closeCode } = error;
  return {
    conversation: { id, origin: "gateway" },
    kind,
    message: failureSentence(error),
    retryable,
    retryAfterMs,
    closeCode,
  };
}
