import { quietDelay } from "../lib/timers.ts";

const CLOSE_ACK_TIMEOUT_MS = 1000;

export interface CloseAsk {
  /** Whether the page took over the question what closing the window means. */
  ask(): Promise<boolean>;
  ack(): void;
}

/**
 * `send` asks the page to show its close sheet if it can do so in time, and answers whether there is
 * a page to ask.
 */
export function createCloseAsk(send: (until: number) => boolean): CloseAsk {
  let pending: { readonly answer: Promise<boolean>; readonly ack: () => void } | undefined;

  return {
    ask() {
      if (pending) return pending.answer;
      const { promise: acked, resolve } = Promise.withResolvers<true>();
      const silence = quietDelay(CLOSE_ACK_TIMEOUT_MS).then(() => false);
      const answer = (
        send(Date.now() + CLOSE_ACK_TIMEOUT_MS)
          ? Promise.race([acked, silence])
          : Promise.resolve(false)
      ).finally(() => {
        pending = undefined;
      });
      pending = { answer, ack: () => resolve(true) };
      return answer;
    },
    ack: () => pending?.ack(),
  };
}
