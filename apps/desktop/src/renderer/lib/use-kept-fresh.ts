import { useEffect } from "react";
import { whileSeen } from "./while-seen.ts";

const READ_EVERY_MS = 10_000;

/** For what is also changed on other devices, of which nobody tells: reads it again every so often. */
export function useKeptFresh(refresh: () => unknown): void {
  useEffect(() => whileSeen(refresh, READ_EVERY_MS), [refresh]);
}
