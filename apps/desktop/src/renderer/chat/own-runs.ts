import { parseJson } from "../../shared/json.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

const STORAGE_KEY = "orvanta.chat.own-runs";
const KEPT = 20;

let ownRuns = read();

/** Whether the run began in this window, also when the page has loaded anew since. */
export const isOwnRun = (runId: string): boolean => ownRuns.includes(runId);

useChatStore.subscribe(({ localTurnIds }, before) => {
  if (localTurnIds === before.localTurnIds) return;
  const begun = Object.values(localTurnIds).filter((runId) => !isOwnRun(runId));
  if (begun.length === 0) return;
  ownRuns = [...ownRuns, ...begun].slice(-KEPT);
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(ownRuns));
  } catch {
    // A page that loads anew takes a run that still goes on for somebody else's.
  }
});

function read(): readonly string[] {
  try {
    const saved = parseJson(localStorage.getItem(STORAGE_KEY));
    return Array.isArray(saved) ? saved : [];
  } catch {
    return [];
  }
}
