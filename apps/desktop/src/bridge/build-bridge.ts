import type { ApiOf, BridgeMethod, BridgeTable } from "../shared/bridge-kinds.ts";
import type { Outcome } from "../shared/failure-kinds.ts";

/** The part of the shell's page side that the bridge stands on. */
export interface PageChannels {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (event: unknown, ...args: unknown[]) => void): unknown;
  removeListener(channel: string, listener: (event: unknown, ...args: unknown[]) => void): unknown;
}

/** Makes the object that a page gets from the table of its methods. */
export function buildBridge<Table extends BridgeTable>(
  table: Table,
  channels: PageChannels,
): ApiOf<Table> {
  const members = Object.entries(table).map(([name, entry]) => [
    name,
    isMethod(entry) ? buildMethod(entry, channels) : buildBridge(entry, channels),
  ]);
  return Object.fromEntries(members);
}

// A group of methods has no kind of its own; a method of that name would itself be a record.
const isMethod = (entry: BridgeMethod | BridgeTable): entry is BridgeMethod =>
  typeof entry.kind === "string";

function buildMethod({ kind, channel }: BridgeMethod, channels: PageChannels) {
  switch (kind) {
    case "request":
      return async (...args: unknown[]) => {
        const outcome = (await channels.invoke(channel, ...args)) as Outcome<unknown>;
        if ("failure" in outcome) throw outcome.failure;
        return outcome.value;
      };
    case "oneWay":
      return (...args: unknown[]) => channels.send(channel, ...args);
    case "event":
      return (callback: (...args: unknown[]) => void) => {
        let heardBy: typeof callback | undefined = callback;
        const listener = (_event: unknown, ...args: unknown[]) => heardBy?.(...args);
        channels.on(channel, listener);
        return () => {
          channels.removeListener(channel, listener);
          // The callback often holds this very function: between two worlds, such a ring stays.
          heardBy = undefined;
        };
      };
  }
}
