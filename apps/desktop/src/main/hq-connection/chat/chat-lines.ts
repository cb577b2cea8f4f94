import { bridge } from "../../../shared/bridge-contract.ts";
import type {
  ConnectionIssue,
  ConversationRef,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import { ChatTransportError } from "../../../shared/wire/chat-errors.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { quietDelay } from "../../lib/timers.ts";
import { chatConnection, type GatewayEndpoint } from "../active-hq/endpoint.ts";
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
import {
  type CommandContext,
  type CommandDispatches,
  createCommandDispatches,
} from "./command-dispatches.ts";

const RESUBSCRIPTION_MS = 5000;

/** A page, by the identity that it keeps over a reload. */
export type PageId = number;

/** Pages, and commands on their way: whoever sends one may leave the chat before it is out. */
type Holder = PageId | symbol;

/**
 * Everything that belongs to one transport. A new transport starts with a new record, so that work
 * which began on an earlier one can't touch it.
 */
export interface Line {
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
export interface Watch {
  readonly holders: Set<Holder>;
  /** Grows with every subscription: only the newest one counts. */
  attempt: number;
  /** Fail the commands that are on their way, once the last one has let go. */
  readonly giveUp: Set<(error: Error) => void>;
}

/** The line and the watch on which something started. */
export interface TransportSnapshot {
  readonly line: Line;
  readonly watch: Watch;
}

export type ChatLines = ReturnType<typeof createChatLines>;

/** The conversations that are open, and the transport that serves them until another replaces it. */
export function createChatLines(deps: {
  conversations: ConversationController;
  push: PushToPage;
  onRefused(refused: readonly CommandContext[], error: MobileApiError): void;
}) {
  const { push } = deps;
  const watches = new Map<string, Watch>();
  let current: Line | undefined;
  /** Waits here while there is no transport. */
  let undelivered: UndeliveredByConversation = new Map();

  function hold({ id }: ConversationRef, holder: Holder): Watch {
    const watch = watches.get(id) ?? { holders: new Set(), attempt: 0, giveUp: new Set() };
    watches.set(id, watch);
    watch.holders.add(holder);
    return watch;
  }

  function release({ id }: Pick<ConversationRef, "id">, holder: Holder): void {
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

  function releaseAll(isLeft: (holder: Holder) => boolean): void {
    for (const [id, { holders }] of watches) {
      for (const holder of holders) if (isLeft(holder)) release({ id }, holder);
    }
  }

  function start({ id }: ConversationRef): TransportSnapshot {
    const watch = watches.get(id);
    if (!current) throw new ConversationRepositoryOfflineError();
    if (!watch) throw new ConversationChatSupersededError();
    return { line: current, watch };
  }

  const isCurrent = ({ id }: ConversationRef, { line, watch }: TransportSnapshot) =>
    line === current && watch === watches.get(id);

  /** Resolves once frames after `sinceSeq` flow, or once something newer took over. */
  async function link(ref: ConversationRef, sinceSeq?: number): Promise<void> {
    const started = start(ref);
    const { line, watch } = started;
    watch.attempt += 1;
    const { attempt } = watch;
    const isNewest = () => isCurrent(ref, started) && watch.attempt === attempt;

    const open = async () => {
      const conversation = await requireWritableGatewayConversation(deps.conversations, ref);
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
        onCommandError(id, { commandId, apiError }) {
          const { questionId } = apiError.details ?? {};
          deps.onRefused(line.dispatches.takeRefused(id, commandId, questionId), apiError);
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

  return {
    connect(endpoint: GatewayEndpoint): void {
      disconnect();
      current = newLine(endpoint);
    },
    disconnect,
    leaveHq(): void {
      releaseAll(() => true);
      disconnect();
      undelivered = new Map();
    },

    hold,
    release,
    releasePages: (isLeft: (page: PageId) => boolean): void =>
      releaseAll((holder) => isPage(holder) && isLeft(holder)),
    link,

    start,
    assertCurrent(ref: ConversationRef, started: TransportSnapshot): void {
      if (!isCurrent(ref, started)) throw new ConversationChatSupersededError();
    },
    current: () => current,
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
  if (conversation.readOnly) throw new ConversationReadOnlyError();
  return conversation;
}

const isPage = (holder: Holder): holder is PageId => typeof holder === "number";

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
