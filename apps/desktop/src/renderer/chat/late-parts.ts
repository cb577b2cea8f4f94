/** What draws messages is a fifth of the first screen's code, and that screen shows none. */
import { late } from "../lib/late.tsx";

export const OpenTranscript = late(
  async () => (await import("./conversation/open-transcript.tsx")).OpenTranscript,
);
export const MessagesOnTheirWay = late(
  async () => (await import("./outbox/messages-on-their-way.tsx")).MessagesOnTheirWay,
);
export const ThreadPanel = late(
  async () => (await import("./work-panels/thread-panel.tsx")).ThreadPanel,
);

/** Has them ready before the first chat is opened. A failure shows where the part is needed. */
export const loadLateParts = (): Promise<unknown> =>
  Promise.allSettled([OpenTranscript, MessagesOnTheirWay, ThreadPanel].map(({ load }) => load()));
