/*
 * Draws two buttons for a thread, pause or resume and then close, and hands the chosen action to
 * the caller. While an action is pending both are disabled, and its own button shows the second of
 * its WORDS.
 */
import type { ThreadAction, ThreadRecord } from "../../../shared/work.ts";
import { Button } from "../../ui/button.tsx";

const WORDS: Readonly<Record<ThreadAction, readonly [idle: string, pending: string]>> = {
  pause: ["Pause thread", "Pausing…"],
  resume: ["Resume", "Resuming…"],
  close: ["Close thread", "Closing…"],
};

interface ThreadButtonsProps {
  thread: ThreadRecord;
  pending: ThreadAction | undefined;
  onAct: (action: ThreadAction) => void;
}

/** What can be done with a thread that isn't closed. */
export function ThreadButtons({ thread, pending, onAct }: ThreadButtonsProps) {
  // Every state but "open" gets "Resume", so leaving out closed threads is up to the caller.
  const actions = [thread.state === "open" ? "pause" : "resume", "close"] as const;
  return actions.map((action) => (
    <Button
      key={action}
      look={action === "close" ? "secondary" : "primary"}
      size="small"
      disabled={pending !== undefined}
      onClick={() => onAct(action)}
    >
      {WORDS[action][pending === action ? 1 : 0]}
    </Button>
  ));
}
