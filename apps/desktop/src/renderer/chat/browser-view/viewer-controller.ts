import type { BrowserViewInput, RelayedClientFrame } from "../../../shared/chat-commands.ts";
import type { BrowserViewControl, BrowserViewServerFrame } from "../../../shared/chat-frames.ts";
import { truncateText } from "../../words/truncate-text.ts";

const MAX_VIEW_TEXT_LENGTH = 4096;

export interface ViewerState extends Size {
  readonly phase: "starting" | "live" | "stopped" | "error";
  readonly control: BrowserViewControl;
  readonly url: string;
  readonly title: string;
  readonly dialog?: string | undefined;
  readonly reason?: Extract<BrowserViewServerFrame, { type: "browser_view_stopped" }>["reason"];
  readonly error?: string;
}

export const INITIAL_STATE: ViewerState = {
  phase: "starting",
  control: "agent",
  url: "",
  title: "",
  width: 0,
  height: 0,
};

interface Size {
  readonly width: number;
  readonly height: number;
}

export interface Picture extends Size {
  /** A JPEG picture in Base64. */
  readonly data: string;
}

type Input<Kind> = Omit<Extract<BrowserViewInput, { kind: Kind }>, "kind">;

export type KeyPress = Pick<
  KeyboardEvent,
  "key" | "code" | "altKey" | "ctrlKey" | "metaKey" | "shiftKey"
>;

export interface ViewerController {
  handleServerFrame(frame: BrowserViewServerFrame): void;
  /** Points are on the canvas, at the size at which it is shown. */
  pointer(input: Input<"pointer">, canvas: Size): void;
  scroll(input: Input<"scroll">, canvas: Size): void;
  /** For keys that write nothing, and for commands: what keys write comes as `text`. */
  key(press: KeyPress, phase: "down" | "up"): void;
  /** The keyboard has left, and the browser would never hear these keys come up. */
  releaseKeys(): void;
  /** Writes a text, after taking back as many letters as it replaces. */
  text(text: string, lettersBack?: number): void;
}

interface ViewerDeps {
  readonly id: string;
  send(frame: RelayedClientFrame): void;
  paint(picture: Picture): void;
  onChange(state: ViewerState): void;
}

export const hasControl = ({ phase, control }: ViewerState): boolean =>
  phase === "live" && control === "user";

/** One look at an agent's browser: what its frames mean, and what the user's input becomes. */
export function createViewerController({
  id,
  send,
  paint,
  onChange,
}: ViewerDeps): ViewerController {
  let state = INITIAL_STATE;
  /** The keys that the browser believes to be down, by their code. */
  const held = new Map<string, string>();

  function change(news: Partial<ViewerState>): void {
    state = { ...state, ...news };
    onChange(state);
  }

  function write(frame: RelayedClientFrame): void {
    try {
      send(frame);
    } catch {
      change({ phase: "error", error: "Connection lost" });
    }
  }

  function forward(input: BrowserViewInput): void {
    if (hasControl(state)) write({ type: "browser_view_input", id, input });
  }

  const mapToFrame = ({ x, y }: { x: number; y: number }, { width, height }: Size) => ({
    x: width === 0 ? 0 : (x * state.width) / width,
    y: height === 0 ? 0 : (y * state.height) / height,
  });

  function releaseKeys(): void {
    for (const [code, key] of held) forward({ kind: "key", key, code, phase: "up", modifiers: 0 });
    held.clear();
  }

  return {
    handleServerFrame(frame) {
      if (frame.id !== id) return;
      switch (frame.type) {
        case "browser_view_started": {
          const { control, url, title, width, height } = frame;
          return change({ phase: "live", control, url, title, width, height });
        }
        case "browser_view_frame": {
          const { data, width, height, seq } = frame;
          paint({ data, width, height });
          if (width !== state.width || height !== state.height) change({ width, height });
          return write({ type: "browser_view_ack", id, seq });
        }
        case "browser_view_state": {
          const { url, title, control, dialog } = frame;
          return change({ url, title, control, dialog });
        }
        case "browser_view_stopped":
          return change({ phase: "stopped", reason: frame.reason });
        case "browser_view_error":
          return change({ phase: "error", error: frame.error });
      }
    },
    pointer: (input, canvas) =>
      forward({ kind: "pointer", ...input, ...mapToFrame(input, canvas) }),
    scroll: (input, canvas) => forward({ kind: "scroll", ...input, ...mapToFrame(input, canvas) }),
    key(press, phase) {
      const { key, code } = press;
      // A letter that went down with Ctrl comes up as a key, also after Ctrl has; any other doesn't.
      if (phase === "down") held.set(code, key);
      else if (!held.delete(code)) return;
      forward({ kind: "key", key, code, phase, modifiers: cdpModifiers(press) });
      // macOS tells of no other key that comes up while Command is down.
      if (phase === "up" && key === "Meta") releaseKeys();
    },
    releaseKeys,
    text(text, lettersBack = 0) {
      for (let back = 0; back < lettersBack; back += 1) {
        for (const phase of ["down", "up"] as const) forward({ ...BACKSPACE, phase });
      }
      if (text !== "") forward({ kind: "text", text: truncateText(text, MAX_VIEW_TEXT_LENGTH) });
    },
  };
}

const BACKSPACE = { kind: "key", key: "Backspace", code: "Backspace", modifiers: 0 } as const;

const cdpModifiers = ({ altKey, ctrlKey, metaKey, shiftKey }: KeyPress): number =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0);
