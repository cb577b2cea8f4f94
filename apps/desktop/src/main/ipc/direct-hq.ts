import type { DirectFeature } from "../hq-connection/active-hq/active-hq.ts";
import type { ManagementClient } from "../hq-connection/management/management-client.ts";

/** The active HQ for one named feature; a local one is started first. */
export type DirectHq = (feature: DirectFeature) => Promise<ManagementClient>;

/** Refuses an argument that a page may have left empty. */
export function filledIn(what: string, value: string): string {
  if (typeof value === "string" && value.trim() !== "") return value;
  throw new Error(`${what} must be a non-empty string`);
}
