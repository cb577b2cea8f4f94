import type { GatewayRelayInput } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import { createHqChoice, localHqProfile } from "../hq-choice/hq-choice.ts";
import { createOtherHqs } from "../hq-choice/other-hqs.ts";
import {
  type RemoteHqDeps,
  saveGatewayRelayConnection,
  testGatewayRelayConnection,
  verifiedHq,
} from "../hq-choice/relay-connection.ts";
import { checkRemoteHq } from "../hq-choice/remote-check.ts";
import { defaultSshRunner } from "../hq-choice/vps/ssh.ts";
import { createVpsDeployer } from "../hq-choice/vps/vps-deployer.ts";
import { servingHq } from "../hq-lifecycle/process/running-files.ts";
import { inBackground } from "../lib/in-background.ts";
import type { Services } from "./services.ts";

const KEYS_GONE =
  "This computer no longer has the tokens for this HQ. Enter them with “Connect existing HQ”.";
/** For an HQ that is known here: the user has typed neither its address nor its tokens. */
const KNOWN_HQ_AWAY =
  "This HQ does not answer, or it has new tokens. Try again later, or enter its new address and tokens with “Connect existing HQ”.";

/** The ways to another HQ: this computer's, one that runs elsewhere, or a new one on a server. */
export function createHqChoiceServices(
  deps: Pick<Services, "home" | "localHq" | "connection" | "watch" | "account" | "setup">,
) {
  const { localHq } = deps;
  const { folder, settings, remoteHqs, olderData } = deps.home;
  const { activeHq } = deps.connection;
  const choice = createHqChoice({
    activeHq,
    settings,
    remoteHqs,
    drainBackgroundTasks: deps.connection.chat.drainBackgroundTasks,
    refresh: deps.watch.refreshSwitchedHq,
  });
  const { choose } = choice;
  const { keep } = remoteHqs;
  const remote: RemoteHqDeps = { check: checkRemoteHq };
  const deployer = createVpsDeployer({ ...remote, keep, runSsh: defaultSshRunner, settings });
  // This event comes with every end of the application, also one that skips the quit.
  process.once("exit", deployer.stop);

  const localStarts = createLatest();
  /** An HQ that was started for a choice that fails or is taken back is stopped again. */
  async function chooseThisComputer() {
    const { isLast } = localStarts.begin();
    const before = servingHq(folder.dir);
    try {
      return await choose(async () => {
        if (olderData.blocked !== null) await olderData.retryBlockedMove();
        await localHq.hq.start();
        return localHqProfile();
      });
    } finally {
      const isForNothing = !(await before) && (await localHq.isHqElsewhere()) && isLast();
      if (isForNothing) inBackground(localHq.supervisor.stop(), "[hq] the HQ did not stop:");
    }
  }

  return {
    stay: choice.stay,
    chooseFolder: choice.chooseFolder,
    otherHqs: createOtherHqs({
      folder,
      profile: activeHq.profile,
      remoteHqs,
      accountIdOf: deps.setup.accountIdOf,
      accountHqs: deps.account.hqs.list,
    }),
    useLocal: chooseThisComputer,
    async returnToRemote(id: string) {
      const status = await choose(async () => {
        const profile = (await remoteHqs.list()).find(({ keysId }) => keysId === id);
        if (!profile)
          throw new Error("orvanta no longer knows this HQ. Add it with “Connect existing HQ”.");
        const secrets = await remoteHqs.secrets(profile);
        if (!secrets) throw new Error(KEYS_GONE);
        return (await verifiedHq({ profile, secrets }, remote, KNOWN_HQ_AWAY)).profile;
      });
      if (status) deployer.taken(status.profile);
      return status;
    },
    test: (input: GatewayRelayInput) => testGatewayRelayConnection(input, remote),
    save: (input: GatewayRelayInput) =>
      saveGatewayRelayConnection(input, { ...remote, keep, choose }),
    deploy: deployer.deploy,
    deployment: deployer.status,
    deploymentEnd: deployer.end,
    useDeployed: () =>
      deployer.take((deployed) => choose(async () => keep(await verifiedHq(deployed, remote)))),
    hasNewHq: deployer.hasNewHq,
  };
}
