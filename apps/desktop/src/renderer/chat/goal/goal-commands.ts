import type { GoalOperation } from "../../../shared/work.ts";

export type GoalCommandType = Exclude<GoalOperation["type"], "create">;

const PENDING_WORD: Readonly<Record<GoalCommandType, string>> = {
  pause: "Pausing…",
  resume: "Resuming…",
  edit: "Saving…",
  clear: "Clearing…",
};

/** What a command's button says: its word, or that it is under way. */
export const commandWord = (word: string, type: GoalCommandType, pending: string | undefined) =>
  pending === type ? PENDING_WORD[type] : word;

const RESUMABLE = ["paused", "blocked", "limit_reached", "waiting"];
const ENDED = ["completed", "cancelled"];

interface GoalCommands {
  /** The one that the band itself offers. */
  readonly main: "pause" | "resume" | "raise" | null;
  readonly editable: boolean;
  readonly clearable: boolean;
}

/** What can be done with a goal; nothing with one in a state that this version doesn't know. */
export function goalCommands(status: string, reasonCode: string | undefined): GoalCommands {
  const main = mainCommand(status, reasonCode);
  return { main, editable: main !== null, clearable: main !== null || ENDED.includes(status) };
}

function mainCommand(status: string, reasonCode: string | undefined): GoalCommands["main"] {
  if (status === "waiting" && reasonCode === "daily_limit") return "raise";
  if (status === "active" || (status === "waiting" && reasonCode === "retry_delay")) return "pause";
  return RESUMABLE.includes(status) ? "resume" : null;
}
