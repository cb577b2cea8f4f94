import { draftKey, keepDraft, readDraft } from "../drafts/drafts.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { isEqual } from "../lib/reuse.ts";
import { OFFICE_KINDS } from "./art/sheets.ts";

/** The id of the agent that has the first face, the second, and so on; "" where it has gone. */
const readWearers = () => readDraft<readonly string[]>(place(), []);
const place = () => draftKey("hq", "faces");

/** An agent keeps its face for as long as it exists, and a newcomer gets the first that is free. */
export const faceOf = (agentId: string): string =>
  OFFICE_KINDS[readWearers().indexOf(agentId) % OFFICE_KINDS.length] ?? "";

function giveFaces(): void {
  const ids = useAgentsStore.getState().agents.map(({ id }) => id);
  // Not read yet, most often.
  if (ids.length === 0) return;
  const known = readWearers();
  const wearers = known.map((id) => (ids.includes(id) ? id : ""));
  for (const id of ids.filter((id) => !known.includes(id))) {
    const free = wearers.indexOf("");
    wearers[free < 0 ? wearers.length : free] = id;
  }
  if (!isEqual(known, wearers)) keepDraft(place(), wearers);
}

giveFaces();
useAgentsStore.subscribe(giveFaces);
