import { randomUUID } from "node:crypto";
import type { BrowserViewInput } from "@orvanta/desktop/shared/chat-commands.ts";
import type {
  BrowserSessionFrame,
  BrowserViewControl,
} from "@orvanta/desktop/shared/chat-frames.ts";

export interface BrowserSession {
  readonly id: string;
  readonly agentId: string;
  readonly url: string;
  readonly title: string;
  readonly control: BrowserViewControl;
  readonly pointer: { readonly x: number; readonly y: number } | null;
  readonly typed: string;
  /** What was typed before Enter, until the next press of the pointer. */
  readonly dialog?: string | undefined;
}

export type BrowserSessions = ReturnType<typeof createBrowserSessions>;

/** The browsers that agents have open, one for a conversation. They end with the HQ. */
export function createBrowserSessions(tell: (frame: BrowserSessionFrame) => void) {
  const sessions = new Map<string, BrowserSession>();
  const watchers = new Set<(conversationId: string) => void>();

  const put = (conversationId: string, session: BrowserSession | null) => {
    if (session) sessions.set(conversationId, session);
    else sessions.delete(conversationId);
    for (const watcher of watchers) watcher(conversationId);
  };

  const frameOf = (conversationId: string): BrowserSessionFrame | undefined => {
    const session = sessions.get(conversationId);
    return (
      session && {
        type: "browser_session",
        id: session.id,
        agentId: session.agentId,
        conversationId,
        state: "open",
        profile: "default",
      }
    );
  };

  const close = (conversationId: string): void => {
    const frame = frameOf(conversationId);
    if (!frame) return;
    put(conversationId, null);
    const { profile: _profile, ...closed } = frame;
    tell({ ...closed, state: "closed" });
  };

  return {
    get: (conversationId: string) => sessions.get(conversationId),
    all: () => [...sessions.values()],
    frameOf,
    /** Calls back with the conversation whose browser changed, until the answer is called. */
    watch(watcher: (conversationId: string) => void): () => void {
      watchers.add(watcher);
      return () => watchers.delete(watcher);
    },
    open(conversationId: string, agentId: string, control: BrowserViewControl) {
      const current = sessions.get(conversationId);
      const fresh = {
        id: randomUUID(),
        agentId,
        url: "https://example.com/form",
        title: "An example form",
        pointer: null,
        typed: "",
      };
      put(conversationId, { ...(current ?? fresh), control });
      const frame = frameOf(conversationId);
      if (frame && !current) tell(frame);
    },
    close,
    closeAllOf(agentId: string) {
      for (const [id, session] of sessions) if (session.agentId === agentId) close(id);
    },
    input(conversationId: string, input: BrowserViewInput) {
      const session = sessions.get(conversationId);
      if (session?.control !== "user") return;
      if (input.kind === "pointer") {
        const moved = { ...session, pointer: { x: input.x, y: input.y } };
        if (session.dialog === undefined || input.phase !== "down") {
          sessions.set(conversationId, moved);
        } else {
          put(conversationId, { ...moved, dialog: undefined });
        }
      } else if (input.kind === "key" && input.key === "Enter") {
        if (session.dialog === undefined) {
          put(conversationId, { ...session, typed: "", dialog: session.typed });
        }
      } else if (input.kind === "text") {
        sessions.set(conversationId, { ...session, typed: session.typed + input.text });
      }
    },
  };
}
