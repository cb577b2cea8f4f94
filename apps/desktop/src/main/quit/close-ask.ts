import type { Leaving } from "../../shared/app.ts";
import { singleFlight } from "../../shared/single-flight.ts";
import { bounded } from "../lib/in-background.ts";

const CLOSE_ACK_TIMEOUT_MS = 1000;

/**
 * `send` asks the page to show its close sheet if it can do so in time, and answers whether there is
 * a page to ask.
 */
export function createCloseAsk(send: (until: number, leaving: Leaving) => boolean) {
  let answer = (_takesOver: boolean) => {};

  return {
    /** Whether the page took over the question what closing the window means. */
    ask: singleFlight((leaving: Leaving) => {
      const asked = Promise.withResolvers<boolean>();
      answer = asked.resolve;
      if (!send(Date.now() + CLOSE_ACK_TIMEOUT_MS, leaving)) answer(false);
      return bounded(() => asked.promise, false, CLOSE_ACK_TIMEOUT_MS);
    }),
    ack: (): void => answer(true),
  };
}
