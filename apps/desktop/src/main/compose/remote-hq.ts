import type { GatewayRelayInput } from "../../shared/hq.ts";
import type { HqConnection } from "../hq-connection/hq-connection.ts";
import {
  type RemoteHqDeps,
  saveGatewayRelayConnection,
  testGatewayRelayConnection,
} from "../remote-hq/relay-connection.ts";
import { checkRemoteHq } from "../remote-hq/remote-check.ts";
import { storeRemoteHq } from "../remote-hq/store-remote-hq.ts";
import { defaultSshRunner } from "../remote-hq/vps/ssh.ts";
import { createVpsDeployer } from "../remote-hq/vps/vps-deployer.ts";
import type { DataHome } from "./data-home.ts";
import type { HqWatch } from "./hq-watch.ts";
import type { LocalHqServices } from "./local-hq.ts";

export type RemoteHqServices = ReturnType<typeof createRemoteHqServices>;

/** The ways to an HQ somewhere else: one that runs already, or a new one on the user's server. */
export function createRemoteHqServices(deps: {
  home: DataHome;
  localHq: LocalHqServices;
  connection: HqConnection;
  watch: HqWatch;
}) {
  const { activeHq } = deps.connection;
  const stores = { keychain: deps.localHq.keychain, settings: deps.home.settings };
  const remote: RemoteHqDeps = {
    now: () => new Date().toISOString(),
    check: checkRemoteHq,
    async switchTo(hq) {
      await activeHq.change(() => storeRemoteHq(hq, stores));
      await deps.watch.refreshSwitchedHq();
      return activeHq.connectionStatus();
    },
  };
  const deployer = createVpsDeployer({ ...remote, runSsh: defaultSshRunner });
  // Every end of the application comes by here, also one that skips the quit.
  process.once("exit", deployer.stop);

  return {
    test: (input: GatewayRelayInput) => testGatewayRelayConnection(input, remote),
    save: (input: GatewayRelayInput) => saveGatewayRelayConnection(input, remote),
    deploy: deployer.deploy,
  };
}
