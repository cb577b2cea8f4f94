import { inTime } from "../../../shared/in-time.ts";
import type { GuardedHq } from "../supervisor/local-hq.ts";

/** A restart lets the HQ find its relay identity; it must answer soon afterwards. */
export async function restartWithRelay(hq: Pick<GuardedHq, "start" | "restart">): Promise<void> {
  await hq.restart();
  // This finds it running, and fails unless it answers.
  const answering = hq.start();
  const tooLate = new Error("The HQ did not answer within 30 seconds after the restart.");
  await inTime(answering, 30_000, tooLate);
}

/** An HQ that was registered, and then left before that restart, goes on without its relay. */
export async function connectToRelay(
  hq: Pick<GuardedHq, "running" | "restart">,
  isRegistered: () => Promise<boolean>,
): Promise<void> {
  const status = await (await hq.running())?.runtimeStatus().catch(() => null);
  if (status?.relay?.connection === "disabled" && (await isRegistered())) await hq.restart();
}
