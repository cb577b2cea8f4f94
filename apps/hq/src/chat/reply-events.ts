import type {
  MobileAgentEvent,
  MobileSequencedFrame,
} from "@orvanta/desktop/shared/chat-frames.ts";

const JOINED = ["text_delta", "thinking_delta"];

/** The events of one reply as history keeps them: neighbouring pieces of text are one piece. */
export function replyEvents(frames: readonly MobileSequencedFrame[]): MobileAgentEvent[] {
  const events: MobileAgentEvent[] = [];
  let pieces: string[] = [];
  for (const frame of frames) {
    if (frame.type !== "event") continue;
    const { event } = frame;
    const last = events.at(-1);
    if (JOINED.includes(event.type) && last?.type === event.type) {
      pieces.push(String(event.text));
      continue;
    }
    closeText(events, pieces);
    pieces = JOINED.includes(event.type) ? [String(event.text)] : [];
    events.push(event);
  }
  closeText(events, pieces);
  return events;
}

function closeText(events: MobileAgentEvent[], pieces: readonly string[]): void {
  const last = events.at(-1);
  if (last && pieces.length > 1) events[events.length - 1] = { ...last, text: pieces.join("") };
}

export const replyText = (events: readonly MobileAgentEvent[]): string =>
  events
    .filter((event) => event.type === "text_delta")
    .map((event) => event.text)
    .join("");
