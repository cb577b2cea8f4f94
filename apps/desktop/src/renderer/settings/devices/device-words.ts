/*
 * Puts a paired device into words: its trimmed label or else a name for its kind, and the time of
 * pairing where there is one.
 */
import type { PairedDevice } from "../../../shared/account.ts";
import { localDateAndClock } from "../../lib/times.ts";

export function deviceName({ label, clientKind }: PairedDevice): string {
  if (label?.trim()) return label.trim();
  if (clientKind === "web") return "Web browser";
  return clientKind === "mobile" ? "Phone" : "Unnamed device";
}

export function pairedLabel(createdAt: string | undefined): string | null {
  const time = localDateAndClock(createdAt);
  return time && `Paired ${time}`;
}
