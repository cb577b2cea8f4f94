import type { BrowserProfile } from "@orvanta/desktop/shared/hq.ts";
import { conflict, notFound } from "../../failure.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";

type Stored = Omit<BrowserProfile, "inUse"> & { readonly agentId: string };

/** The one with which the script opens a browser. */
const LIVE_PROFILE = "default";
const HOUR_MS = 3_600_000;

export function openProfiles({ database, browsers }: HqCore) {
  const records = openRecords<Stored>(database, "browser-profile");
  const keyOf = (agentId: string, name: string) => `${agentId}/${name}`;
  const isInUse = (agentId: string, name: string) =>
    name === LIVE_PROFILE && browsers.all().some((session) => session.agentId === agentId);

  const keep = (agentId: string, name: string, sizeBytes: number, hoursAgo = 0) => {
    const lastUsedAt = new Date(Date.now() - hoursAgo * HOUR_MS).toISOString();
    records.put(keyOf(agentId, name), { agentId, name, lastUsedAt, sizeBytes });
  };
  browsers.watch((conversationId) => {
    const session = browsers.get(conversationId);
    if (session) keep(session.agentId, LIVE_PROFILE, 48_200);
  });

  return {
    list: (of: string): BrowserProfile[] =>
      records
        .all()
        .filter(({ agentId }) => agentId === of)
        .map(({ agentId, ...profile }) => ({ ...profile, inUse: isInUse(agentId, profile.name) })),
    remove(agentId: string, name: string) {
      if (!records.get(keyOf(agentId, name))) throw notFound("The profile");
      if (isInUse(agentId, name)) throw conflict("The profile is in use.");
      records.remove(keyOf(agentId, name));
    },
    addExamples(agentId: string) {
      keep(agentId, "library", 18_400_000, 3);
      keep(agentId, "newspapers", 742_000, 52);
    },
    forgetAgent: (id: string) => records.removeWhere(({ agentId }) => agentId === id),
  };
}
