import { within } from "../../lib/bounded.ts";
import type { GuardedHq } from "../supervisor/local-hq.ts";

/** A restart lets the HQ find its relay identity; it must answer soon afterwards. */
export async function restartWithRelay(hq: Pick<GuardedHq, "start" | "restart">): Promise<void> {
  await hq.restart();
  // This finds it running, and fails unless it answers.
  const answering = hq.start();
  await within(answering, 30_000, "The HQ did not answer within 30 seconds after the restart.");
}
