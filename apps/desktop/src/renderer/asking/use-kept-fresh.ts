import { useEffect } from "react";
import { whileSeen } from "./while-seen.ts";

const READ_EVERY_MS = 10_000;

/**
 * For what is also changed on other devices, of which nobody tells: reads it again every so often.
 * Not behind an open dialog, which may ask about that: it stays as the user has read it.
 */
export function useKeptFresh(refresh: () => unknown): void {
  useEffect(() => {
    const read = () => {
      if (!document.querySelector("[role=dialog]")) refresh();
    };
    return whileSeen(read, READ_EVERY_MS);
  }, [refresh]);
}
