import { useChatStore } from "../chat-state/use-chat-store.ts";
import { readStored, writeStored } from "../lib/page-storage.ts";

const STORAGE_KEY = "orvanta.chat.own-runs";
const KEPT = 20;

/** Read when first asked for: the storage holds the page up, and the start has no runs. */
let known: readonly string[] | undefined;
const ownRuns = () => {
  if (!known) {
    const saved = readStored(STORAGE_KEY);
    known = Array.isArray(saved) ? saved : [];
  }
  return known;
};

/** Whether the run began in this window, also when the page has loaded anew since. */
export const isOwnRun = (runId: string): boolean => ownRuns().includes(runId);

useChatStore.subscribe(({ localTurnIds }, before) => {
  if (localTurnIds === before.localTurnIds) return;
  const begun = Object.values(localTurnIds).filter((runId) => !isOwnRun(runId));
  if (begun.length === 0) return;
  known = [...ownRuns(), ...begun].slice(-KEPT);
  // Without it a page that loads anew takes a run that still goes on for somebody else's.
  writeStored(STORAGE_KEY, known);
});
