import { useChatStore } from "../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, readDraft } from "../drafts/drafts.ts";

const KEPT = 20;

const place = () => draftKey("hq", "own runs");
const ownRuns = (): readonly string[] => readDraft(place(), []);

/** Whether the run began in this window, also when the application has ended since. */
export const isOwnRun = (runId: string): boolean => ownRuns().includes(runId);

useChatStore.subscribe(({ localTurnIds }, before) => {
  if (localTurnIds === before.localTurnIds) return;
  const begun = Object.values(localTurnIds).filter((runId) => !isOwnRun(runId));
  // Without it a page that loads anew takes a run that still goes on for somebody else's.
  if (begun.length > 0) keepDraft(place(), [...ownRuns(), ...begun].slice(-KEPT));
});
