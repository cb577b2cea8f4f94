import { useEffect } from "react";
import { whileSeen } from "./while-seen.ts";

const READ_EVERY_MS = 10_000;

/**
 * For what is also changed on other devices, of which nobody tells: reads it again every so often.
 * After a failure that is up to the user, or to the return of the HQ.
 */
export function useKeptFresh(read: () => unknown, hasFailed = false): void {
  useEffect(() => (hasFailed ? undefined : whileSeen(read, READ_EVERY_MS)), [read, hasFailed]);
}
