import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import {
  readConnectedAccountAction,
  readConnectedAccounts,
  sendConnectedAccountCommand,
} from "../hq-connection/management/connected-accounts.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** The user's accounts at outside services. What the HQ refuses is an answer, not a failure. */
export function registerConnectedAccountChannels(
  channels: ChannelRegistry,
  deps: {
    hq: ActiveHq["client"];
    openBrowser(address: string): Promise<void>;
  },
): void {
  const { hq, openBrowser } = deps;
  channels.handle(bridge.connectedAccountsGet, async () => readConnectedAccounts(await hq()));
  channels.handle(bridge.connectedAccountsAction, async (actionId) => {
    if (typeof actionId !== "string") throw new Error("Unknown action");
    return readConnectedAccountAction(await hq(), actionId);
  });
  channels.handle(bridge.connectedAccountsCommand, async (command) =>
    sendConnectedAccountCommand(await hq(), command, openBrowser),
  );
}
