import { setTimeout as sleep } from "node:timers/promises";
import type { PageTarget } from "./chromium/browser.ts";
import { settings } from "./settings.ts";

/** Tells when the page has not answered for a while, and when it answers again. */
export async function watchForHangs(
  { session, closed }: PageTarget,
  listeners: { onHang(): void; onAnswer(): void },
) {
  let open = true;
  closed.then(() => {
    open = false;
  });
  while (open) {
    let hangs = false;
    const timer = setTimeout(() => {
      hangs = true;
      listeners.onHang();
    }, settings.hangAfterMs);
    const answered = await session.send("Runtime.evaluate", { expression: "0" }).then(
      () => true,
      () => false,
    );
    clearTimeout(timer);
    if (hangs && answered) listeners.onAnswer();
    await sleep(settings.hangAfterMs / 2, undefined, { ref: false });
  }
}
