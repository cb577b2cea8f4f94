import type { ConnectorStatusChange } from "../../../shared/integrations.ts";
import { createLatest } from "../../../shared/latest.ts";
import { errorMessage } from "../../lib/error-message.ts";
import type { GatewayManagementClient } from "../management/gateway-management-client.ts";

export type ConnectorHq = Pick<GatewayManagementClient, "listMcpServers">;

/** Tells which connectors have another status than at the last look. */
export function createConnectorWatch(onChange: (change: ConnectorStatusChange) => void) {
  const known = new Map<string, string>();
  const looks = createLatest();
  let isFailing = false;

  /** An unreadable list says nothing about the HQ's health, and is logged once. */
  async function read(hq: ConnectorHq) {
    try {
      const list = await hq.listMcpServers();
      isFailing = false;
      return list;
    } catch (error) {
      if (!isFailing) console.warn(`[km] connector status poll failed: ${errorMessage(error)}`);
      isFailing = true;
      return undefined;
    }
  }

  return {
    async look(hq: ConnectorHq): Promise<void> {
      const { isNews } = looks.begin();
      const list = await read(hq);
      if (!list || !isNews()) return;
      const listed = new Map(list.map(({ name, status }) => [name, status]));
      for (const [serverName, status] of listed) {
        if (known.get(serverName) === status) continue;
        known.set(serverName, status);
        onChange({ serverName, status });
      }
      for (const serverName of [...known.keys()].filter((name) => !listed.has(name))) {
        known.delete(serverName);
        onChange({ serverName, status: "removed" });
      }
    },
    /** The page has changed its sign-in: what it is now is told anew, and what it was before no more. */
    forget(name: string): void {
      looks.outdate();
      known.delete(name);
    },
    stop: looks.outdate,
  };
}
