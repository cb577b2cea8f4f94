import { parseJson } from "../../shared/json.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

const STORAGE_KEY = "orvanta.chat.own-runs";
const KEPT = 20;

/** Read when first asked for: the storage holds the page up, and the start has no runs. */
let known: readonly string[] | undefined;
const ownRuns = () => {
  known ??= read();
  return known;
};

/** Whether the run began in this window, also when the page has loaded anew since. */
export const isOwnRun = (runId: string): boolean => ownRuns().includes(runId);

useChatStore.subscribe(({ localTurnIds }, before) => {
  if (localTurnIds === before.localTurnIds) return;
  const begun = Object.values(localTurnIds).filter((runId) => !isOwnRun(runId));
  if (begun.length === 0) return;
  known = [...ownRuns(), ...begun].slice(-KEPT);
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(known));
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
