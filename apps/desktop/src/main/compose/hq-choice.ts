import type { GatewayRelayInput } from "../../shared/hq.ts";
import { createHqChoice } from "../remote-hq/hq-choice.ts";
import {
  type RemoteHqDeps,
  saveGatewayRelayConnection,
  testGatewayRelayConnection,
  verifiedHq,
} from "../remote-hq/relay-connection.ts";
import { checkRemoteHq } from "../remote-hq/remote-check.ts";
import { defaultSshRunner } from "../remote-hq/vps/ssh.ts";
import { createVpsDeployer } from "../remote-hq/vps/vps-deployer.ts";
import type { Services } from "./services.ts";

/** The ways to another HQ: this computer's, one that runs elsewhere, or a new one on a server. */
export function createHqChoiceServices(
  deps: Pick<Services, "home" | "localHq" | "connection" | "watch">,
) {
  const { localHq } = deps;
  const choice = createHqChoice({
    activeHq: deps.connection.activeHq,
    keychain: localHq.keychain,
    settings: deps.home.settings,
    drainBackgroundTasks: deps.connection.chat.drainBackgroundTasks,
    refresh: deps.watch.refreshSwitchedHq,
  });
  const remote: RemoteHqDeps = { check: checkRemoteHq };
  const deployer = createVpsDeployer({
    ...remote,
    runSsh: defaultSshRunner,
    settings: deps.home.settings,
  });
  // Every end of the application comes by here, also one that skips the quit.
  process.once("exit", deployer.stop);

  return {
    keep: choice.keep,
    chooseNewFolder: choice.chooseNewFolder,
    useLocal: () =>
      choice.choose(async () => {
        await localHq.hq.start();
        return { profile: { mode: "local", updatedAt: new Date().toISOString() } };
      }),
    test: (input: GatewayRelayInput) => testGatewayRelayConnection(input, remote),
    save: (input: GatewayRelayInput) =>
      saveGatewayRelayConnection(input, { ...remote, choose: choice.choose }),
    deploy: deployer.deploy,
    deployment: deployer.status,
    deploymentEnd: deployer.end,
    useDeployed: () =>
      deployer.take((deployed) => choice.choose(() => verifiedHq(deployed, remote))),
    hasNewHq: deployer.hasNewHq,
  };
}
