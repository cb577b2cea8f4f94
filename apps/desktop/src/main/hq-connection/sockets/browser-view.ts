import { WebSocket } from "ws";
import { bridge } from "../../../shared/bridge-contract.ts";
import type { MobileClientFrame, RelayedClientFrame } from "../../../shared/chat-commands.ts";
import type { BrowserViewServerFrame, MobileServerFrame } from "../../../shared/chat-frames.ts";
import type { ConversationRef, ConversationSummary } from "../../../shared/conversations.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { quietTimeout } from "../../lib/timers.ts";
import { type ChatEndpoint, defaultSocketFactory, readServerFrame } from "./chat-socket.ts";

const HELLO_ACK_TIMEOUT_MS = 10_000;
/** A line that is slower is of no use for a live view. */
const LONGEST_ANSWER_MS = 1000;

interface Link {
  readonly socket: WebSocket;
  readonly greeted: PromiseWithResolvers<void>;
  negotiated: boolean;
  /** What waits, from a second press on, until the HQ has answered the first; none without a first. */
  waiting: RelayedClientFrame[] | undefined;
}

export type BrowserViewClient = ReturnType<typeof createBrowserViewClient>;

/** The live view of an agent's browser: one socket, apart from the chats, and one viewer at a time. */
export function createBrowserViewClient(deps: {
  endpoint(): Promise<ChatEndpoint | null>;
  findConversation(ref: ConversationRef): Promise<ConversationSummary | null>;
  push: PushToPage;
}) {
  let link: Link | undefined;
  let liveViewerId: string | undefined;
  let stops = 0;

  const passOn = (frame: BrowserViewServerFrame) => deps.push(bridge.onBrowserViewFrame, frame);

  function connect(endpoint: ChatEndpoint): Link {
    const socket = defaultSocketFactory(endpoint);
    const greeted = Promise.withResolvers<void>();
    const opened: Link = { socket, greeted, negotiated: false, waiting: undefined };
    link = opened;
    const stopWaiting = quietTimeout(() => abandon(opened), HELLO_ACK_TIMEOUT_MS);
    opened.greeted.promise.then(stopWaiting, stopWaiting);
    socket.addEventListener("message", ({ data }) => {
      if (link !== opened) return;
      try {
        receive(opened, readServerFrame(data));
      } catch {
        abandon(opened);
      }
    });
    socket.on("pong", () => {
      const waiting = opened.waiting ?? [];
      opened.waiting = undefined;
      for (const frame of waiting) relay(opened, frame);
    });
    socket.addEventListener("close", () => closed(opened));
    return opened;
  }

  function receive(current: Link, frame: MobileServerFrame): void {
    if (current.negotiated === (frame.type === "hello_ack")) {
      abandon(current);
    } else if (frame.type === "hello_ack") {
      current.negotiated = true;
      current.greeted.resolve();
    } else if (isViewFrame(frame)) {
      const isLast = frame.type === "browser_view_stopped" || frame.type === "browser_view_error";
      if (isLast && frame.id === liveViewerId) liveViewerId = undefined;
      passOn(frame);
    }
  }

  /**
   * When the connection stands still, so does the picture, and people press "Order" again. Each press
   * would be carried out later, so only the first leaves, and the view ends with the others.
   */
  function relay(current: Link, frame: RelayedClientFrame): void {
    const { waiting } = current;
    if (waiting && (waiting.length > 0 || isPress(frame))) {
      waiting.push(frame);
      if (waiting.length > 1) return;
      quietTimeout(() => current.waiting === waiting && abandon(current), LONGEST_ANSWER_MS);
      return;
    }
    write(current, frame);
    if (!isPress(frame)) return;
    // It asks with a ping: no picture comes while nothing changes on the page.
    current.waiting = [];
    current.socket.ping();
  }

  function abandon(current: Link): void {
    closed(current);
    current.socket.close();
  }

  function closed(ended: Link): void {
    if (link !== ended) return;
    link = undefined;
    ended.greeted.reject(new Error("Live view connection closed"));
    const id = liveViewerId;
    liveViewerId = undefined;
    if (id) passOn({ type: "browser_view_stopped", id, reason: "socket_closed" });
  }

  return {
    async start(ref: ConversationRef, viewerId: string, maxWidth?: number): Promise<void> {
      const stopsBefore = stops;
      const assertWanted = () => {
        if (stops !== stopsBefore) throw new Error("Live view stopped");
      };

      const conversation = await deps.findConversation(ref);
      const endpoint = await deps.endpoint();
      assertWanted();
      if (!conversation) throw new Error(`Conversation "${ref.id}" not found`);
      if (!endpoint) throw new Error("HQ connection not configured");
      const current = link && isUsable(link) ? link : connect(endpoint);
      await current.greeted.promise;
      assertWanted();
      if (link !== current) throw new Error("Live view stopped");

      liveViewerId = viewerId;
      const { agentId } = conversation;
      const frame = { id: viewerId, agentId, conversationId: ref.id, maxWidth };
      write(current, { type: "browser_view_start", ...frame });
    },

    /** Passes on what the viewer does; dropped while nothing could take it. */
    send(frame: RelayedClientFrame): void {
      if (!link?.negotiated || !RELAYED_CLIENT_FRAMES.has(frame.type)) return;
      relay(link, frame);
    },

    stop() {
      stops += 1;
      const ended = link;
      const id = liveViewerId;
      link = undefined;
      liveViewerId = undefined;
      if (!ended) return;
      ended.greeted.reject(new Error("Live view connection closed"));
      if (id) write(ended, { type: "browser_view_stop", id });
      ended.socket.close();
    },
  };
}

/** All that a page may send itself. */
const RELAYED_CLIENT_FRAMES: ReadonlySet<string> = new Set<RelayedClientFrame["type"]>([
  "browser_view_ack",
  "browser_view_input",
  "browser_view_stop",
]);

const isPress = (frame: RelayedClientFrame): boolean =>
  frame.type === "browser_view_input" &&
  "phase" in frame.input &&
  frame.input.phase === "down" &&
  (frame.input.kind === "pointer" || frame.input.key === "Enter");

const isViewFrame = (frame: MobileServerFrame): frame is BrowserViewServerFrame =>
  frame.type.startsWith("browser_view_");

const isUsable = ({ socket }: Link) =>
  socket.readyState === WebSocket.CONNECTING || socket.readyState === WebSocket.OPEN;

function write({ socket }: Link, frame: MobileClientFrame): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(frame));
}
