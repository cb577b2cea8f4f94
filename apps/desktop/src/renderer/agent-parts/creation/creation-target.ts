import { KnownFailure } from "../../../shared/known-failure.ts";
import { parseJson } from "../../../shared/records.ts";
import { api } from "../../lib/api.ts";

export type CreationTarget = Awaited<ReturnType<typeof readCreationTarget>>;

/** The HQ in which a new agent would land. */
export async function readCreationTarget() {
  const { profile, health } = await api.gatewayConnectionGet();
  const { mode, name, managementBaseUrl = "", chatBaseUrl = "" } = profile;
  const isLocal = mode === "local";
  const hqId = isLocal ? await api.hqId() : profile.gatewayId;
  if (!hqId) throw new KnownFailure("Reconnect this HQ to confirm its identity", "hqUnidentified");
  return {
    /** The same text only for the same HQ and way to it. */
    scope: JSON.stringify([hqId, mode, managementBaseUrl, chatBaseUrl]),
    label: name || (isLocal ? "This HQ" : hqId),
    health,
  };
}

/** Whose account text it is, or nobody's. */
export function personOf(account: string | null): string | null {
  const [userId] = [parseJson(account)].flat();
  return typeof userId === "string" ? userId : null;
}

/** A sign-in may be restored late, end or be renewed while somebody is at work. */
export function isAnotherPerson(account: string | null, other: string | null): boolean {
  const [person, otherPerson] = [personOf(account), personOf(other)];
  return person !== null && otherPerson !== null && person !== otherPerson;
}
