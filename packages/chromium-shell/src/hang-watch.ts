import { setTimeout as sleep } from "node:timers/promises";
import type { PageTarget } from "./chromium/pages.ts";
import { settings } from "./settings.ts";

/** Tells when the page has not answered for a while, and when it answers again. */
export async function watchForHangs(
  { session, closed }: PageTarget,
  { isBusy, onHang, onAnswer }: { isBusy(): boolean; onHang(): void; onAnswer(): void },
) {
  let open = true;
  closed.then(() => {
    open = false;
  });
  while (open) {
    await sleep(settings.hangAfterMs / 2, undefined, { ref: false });
    if (isBusy()) continue;
    let hangs = false;
    const timer = setTimeout(() => {
      hangs = true;
      onHang();
    }, settings.hangAfterMs);
    const answered = await session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => false,
    );
    clearTimeout(timer);
    if (hangs && answered) onAnswer();
  }
}
