import { type RefObject, useEffect, useState } from "react";
import { createLatest } from "../../../shared/latest.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { type ConversationKey, refOf } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { api } from "../../lib/api.ts";
import {
  createViewerController,
  INITIAL_STATE,
  type Picture,
  type ViewerController,
  type ViewerState,
} from "./viewer-controller.ts";

/** Shows a conversation's browser on the canvas for as long as the caller is mounted. */
export function useBrowserView(
  chat: ConversationKey,
  canvas: RefObject<HTMLCanvasElement | null>,
): { state: ViewerState; controller: ViewerController | null } {
  const [state, setState] = useState(INITIAL_STATE);
  const [controller, setController] = useState<ViewerController | null>(null);

  useEffect(() => {
    const id = crypto.randomUUID();
    const painter = createPainter(canvas);
    let isCurrent = true;
    const viewer = createViewerController({
      id,
      send: (frame) => api.browserViewSend(frame),
      paint: painter.paint,
      onChange: setState,
    });
    const stopListening = api.onBrowserViewFrame((frame) => {
      if (frame.id === id && frame.type === "browser_view_error" && frame.code === "no_session") {
        useChatStore.getState().applyBrowserSession({ conversationId: chat, state: "closed" });
      }
      viewer.handleServerFrame(frame);
    });
    setController(viewer);
    api.browserViewStart(refOf(chat), id).catch((failure) => {
      if (!isCurrent) return;
      const error = ipcErrorMessage(failure);
      viewer.handleServerFrame({ type: "browser_view_error", id, code: "unavailable", error });
    });
    return () => {
      isCurrent = false;
      painter.stop();
      stopListening();
      api.browserViewStop().catch(() => {});
    };
  }, [chat, canvas]);

  return { state, controller };
}

/** Pictures are decoded side by side, and one that is late must not cover a newer one. */
function createPainter(target: RefObject<HTMLCanvasElement | null>) {
  const latest = createLatest();
  return {
    paint({ data, width, height }: Picture): void {
      const { isNews } = latest.begin();
      const image = new Image();
      image.onload = () => {
        const canvas = target.current;
        if (!canvas || !isNews()) return;
        // Setting a size, even the same one, empties the canvas.
        if (canvas.width !== width) canvas.width = width;
        if (canvas.height !== height) canvas.height = height;
        canvas.getContext("2d")?.drawImage(image, 0, 0, width, height);
      };
      image.src = `data:image/jpeg;base64,${data}`;
    },
    stop: latest.outdate,
  };
}
