import {
  type ChannelCall,
  type ChannelRegistry,
  createChannelRegistry,
} from "../channel-registry.ts";

type Handler = (call: ChannelCall, ...args: never[]) => unknown;

export interface PageCalls {
  readonly channels: ChannelRegistry;
  readonly registered: () => string[];
  /** Calls a channel as the main window's page does. */
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
}

/** The shell's registry without the shell; like the real one it takes a channel only once. */
export function createPageCalls(): PageCalls {
  const handlers = new Map<string, Handler>();
  const register = (channel: string, handler: Handler) => {
    if (handlers.has(channel)) throw new Error(`${channel} is registered twice`);
    handlers.set(channel, handler);
  };
  return {
    channels: createChannelRegistry({
      raw: { handle: register, on: register },
      isCompanionSender: () => false,
      isMainWindowSender: () => true,
    }),
    registered: () => [...handlers.keys()],
    ask: async (channel, ...args) =>
      handlers.get(channel)?.({ sender: { id: 1 } }, ...(args as never[])),
  };
}
