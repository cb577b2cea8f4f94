import { within } from "../../lib/bounded.ts";
import type { GuardedHq } from "../supervisor/local-hq.ts";

/** A restart lets the HQ find its relay identity; it must answer soon afterwards. */
export async function restartWithRelay(hq: Pick<GuardedHq, "start" | "restart">): Promise<void> {
  await hq.restart();
  const healthy = hq.start().then((client) => client.health());
  await within(healthy, 30_000, "The HQ did not answer within 30 seconds after the restart.");
}
