import type { DirectFeature } from "../hq-connection/active-hq.ts";
import type { DirectManagementClient } from "../hq-connection/direct-client.ts";

/** The active HQ for one named feature; a local one is started first. */
export type DirectHq = (feature: DirectFeature) => Promise<DirectManagementClient>;

/** Refuses an argument that a page may have left empty. */
export function filledIn(what: string, value: string): string {
  if (typeof value === "string" && value.trim() !== "") return value;
  throw new Error(`${what} must be a non-empty string`);
}
