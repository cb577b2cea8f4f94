import type { Outcome } from "../../../shared/failure-kinds.ts";
import { type ChannelCall, createChannelRegistry } from "../channel-registry.ts";

type Handler = (call: ChannelCall, ...args: never[]) => unknown;

export type PageCalls = ReturnType<typeof createPageCalls>;

/** The shell's registry without the shell; like the real one it takes a channel only once. */
export function createPageCalls() {
  const handlers = new Map<string, Handler>();
  const register = (channel: string, handler: Handler) => {
    if (handlers.has(channel)) throw new Error(`${channel} is registered twice`);
    handlers.set(channel, handler);
  };
  const invoke = async (channel: string, ...args: unknown[]) =>
    handlers.get(channel)?.({ sender: { id: 1 } }, ...(args as never[]));
  return {
    channels: createChannelRegistry({
      raw: { handle: register, on: register },
      isCompanionSender: () => false,
      isMainWindowSender: () => true,
    }),
    registered: () => [...handlers.keys()],
    /** The same for the bridge script, which is told of a failure. */
    invoke,
    /** Calls a channel as the main window's page does, and fails as that does. */
    ask: async (channel: string, ...args: unknown[]) =>
      answerIn((await invoke(channel, ...args)) as Outcome<unknown>),
  };
}

/** What a page gets of an outcome; a message has none. */
export function answerIn(outcome: Outcome<unknown> | undefined): unknown {
  if (outcome && "failure" in outcome) throw Object.assign(new Error(), outcome.failure);
  return outcome?.value;
}
