import { bridge } from "../../shared/bridge-contract.ts";
import { hqStopped } from "../hq-lifecycle/process/running-files.ts";
import { reconnectRecoveredHq } from "../hq-lifecycle/secrets/recovery/reconnect.ts";
import {
  createSecretStoreRecovery,
  type SecretStoreRecovery,
} from "../hq-lifecycle/secrets/recovery/recovery.ts";
import { hqFolderHoldsData } from "../hq-lifecycle/secrets/store-facts.ts";
import type { Services } from "./services.ts";

/** The way out of a locked store, which must get by without reading a secret. */
export function createStoreRecovery(
  deps: Pick<Services, "home" | "localHq" | "account" | "watch" | "push">,
): SecretStoreRecovery {
  const { localHq, account } = deps;
  const { folder, secrets } = deps.home;
  const { hq } = localHq;

  return createSecretStoreRecovery({
    storeDir: secrets.storeDir,
    lock: secrets.lock,
    hqToCheck: async () =>
      (await hqFolderHoldsData(folder.dir)) ? account.getUnissuedHqId() : null,
    owner: account.hqs.ownerOf,
    createStore: async () => secrets.createStore?.(),
    hq: {
      stop: () => localHq.supervisor.stop(),
      stopped: () => hqStopped(folder.dir),
      start: hq.bringBack,
    },
    reconnect: (gatewayId) =>
      reconnectRecoveredHq({
        gatewayId,
        local: localHq.isActive,
        localGatewayId: account.getUnissuedHqId,
        accountToken: account.getToken,
        listGateways: () => account.client.listGateways(),
        register: async (onApproval) =>
          account.registerHq(
            { hqId: gatewayId, displayName: await localHq.readLocalLabel() },
            onApproval,
          ),
        restart: hq.renew,
      }),
    noticePhones: localHq.chatTokenNotice.open,
    refreshConnection: deps.watch.refreshChat,
    progress: (progress) => deps.push(bridge.onSecretStoreProgress, progress),
  });
}
