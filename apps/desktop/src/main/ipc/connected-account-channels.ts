import { bridge } from "../../shared/bridge-contract.ts";
import {
  readConnectedAccountAction,
  readConnectedAccounts,
  sendConnectedAccountCommand,
} from "../hq-connection/management/connected-accounts.ts";
import type { ManagementAccess } from "../hq-connection/management/hq-fetch.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** The user's accounts at outside services. What the HQ refuses is an answer, not a failure. */
export function registerConnectedAccountChannels(
  channels: ChannelRegistry,
  deps: {
    access(keyMissing: string): Promise<ManagementAccess>;
    openBrowser(address: string): Promise<void>;
  },
): void {
  const accountsCall = async <T>(run: (hq: ManagementAccess) => Promise<T>): Promise<T> =>
    run(await deps.access("The HQ key is missing. Restart the HQ, then try again."));

  channels.handle(bridge.connectedAccountsGet, () => accountsCall(readConnectedAccounts));
  channels.handle(bridge.connectedAccountsAction, (actionId) => {
    if (typeof actionId !== "string") throw new Error("Unknown action");
    return accountsCall((hq) => readConnectedAccountAction(hq, actionId));
  });
  channels.handle(bridge.connectedAccountsCommand, (command) =>
    accountsCall((hq) => sendConnectedAccountCommand(hq, command, deps.openBrowser)),
  );
}
