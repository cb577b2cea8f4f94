import type {
  BrowserViewStartFrame,
  RelayedClientFrame,
} from "@orvanta/desktop/shared/chat-commands.ts";
import type { BrowserViewServerFrame } from "@orvanta/desktop/shared/chat-frames.ts";
import type { BrowserSessions } from "./browser-sessions.ts";
import { drawPage, PICTURE_HEIGHT, PICTURE_WIDTH } from "./picture.ts";

const FRAME_INTERVAL_MS = 200;

interface Viewer {
  readonly id: string;
  readonly conversationId: string;
  seq: number;
  timer: NodeJS.Timeout | undefined;
}

/** Shows one socket one browser at a time; the next picture waits until the last one was seen. */
export function createLiveView(
  sessions: BrowserSessions,
  send: (frame: BrowserViewServerFrame) => void,
) {
  let viewer: Viewer | null = null;

  const sendPicture = (current: Viewer) => {
    const session = sessions.get(current.conversationId);
    if (!session) return;
    current.seq += 1;
    const { pointer, typed } = session;
    send({
      type: "browser_view_frame",
      id: current.id,
      seq: current.seq,
      data: drawPage({ tick: current.seq, pointer, typedLength: typed.length }),
      width: PICTURE_WIDTH,
      height: PICTURE_HEIGHT,
    });
  };

  const stop = (reason: "client" | "replaced" | "session_closed") => {
    if (!viewer) return;
    const { id, timer } = viewer;
    clearTimeout(timer);
    viewer = null;
    send({ type: "browser_view_stopped", id, reason });
  };

  const unwatch = sessions.watch((conversationId) => {
    if (viewer?.conversationId !== conversationId) return;
    const session = sessions.get(conversationId);
    if (!session) return stop("session_closed");
    const { url, title, control, dialog } = session;
    send({ type: "browser_view_state", id: viewer.id, url, title, control, dialog });
  });

  return {
    start({ id, conversationId }: BrowserViewStartFrame) {
      stop("replaced");
      const session = sessions.get(conversationId);
      if (!session) {
        const error = "This chat has no open browser.";
        return send({ type: "browser_view_error", id, code: "no_session", error });
      }
      viewer = { id, conversationId, seq: 0, timer: undefined };
      const { url, title, control } = session;
      const size = { width: PICTURE_WIDTH, height: PICTURE_HEIGHT };
      send({ type: "browser_view_started", id, ...size, url, title, control });
      sendPicture(viewer);
    },
    receive(frame: RelayedClientFrame) {
      const current = viewer;
      if (current?.id !== frame.id) return;
      if (frame.type === "browser_view_stop") return stop("client");
      if (frame.type === "browser_view_input") {
        return sessions.input(current.conversationId, frame.input);
      }
      if (frame.seq !== current.seq) return;
      clearTimeout(current.timer);
      current.timer = setTimeout(sendPicture, FRAME_INTERVAL_MS, current);
    },
    close(): void {
      clearTimeout(viewer?.timer);
      viewer = null;
      unwatch();
    },
  };
}
