import { inTime } from "../../shared/in-time.ts";
import { bounded } from "../lib/in-background.ts";

const QUIT_CLEANUP_TIMEOUT_MS = 2000;
const QUIT_STOP_TIMEOUT_MS = 20_000;

/** Stops the HQ on the way out. Neither part may hold up the quit for long. */
export async function stopHqForQuit(deps: {
  cleanUp: () => Promise<void>;
  stop: () => Promise<void>;
}): Promise<void> {
  const cleanUp = deps.cleanUp().catch((error: unknown) => {
    console.error("[quit] clean-up failed:", error);
  });
  await bounded(() => cleanUp, undefined, QUIT_CLEANUP_TIMEOUT_MS);
  await inTime(deps.stop(), QUIT_STOP_TIMEOUT_MS, new Error("The HQ did not stop in time"));
}
