import { bridge } from "../../shared/bridge-contract.ts";
import { hqOwner } from "../account/hq-owner.ts";
import { enrollGateway } from "../hq-lifecycle/creation/register-hq.ts";
import { localHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { hqStopped } from "../hq-lifecycle/process/running-files.ts";
import { reconnectRecoveredHq } from "../hq-lifecycle/secrets/recovery/reconnect.ts";
import {
  createSecretStoreRecovery,
  type SecretStoreRecovery,
} from "../hq-lifecycle/secrets/recovery/recovery.ts";
import { hqFolderHoldsData } from "../hq-lifecycle/secrets/store-facts.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { AccountServices } from "./account.ts";
import type { DataHome } from "./data-home.ts";
import type { HqWatch } from "./hq-watch.ts";
import type { LocalHqServices } from "./local-hq.ts";
import type { UsageData } from "./usage-data.ts";

/** The way out of a locked store, which must get by without reading a secret. */
export function createStoreRecovery(deps: {
  home: DataHome;
  localHq: LocalHqServices;
  account: AccountServices;
  watch: HqWatch;
  usage: UsageData;
  push: PushToPage;
}): SecretStoreRecovery {
  const { localHq, account } = deps;
  const { folder, secrets } = deps.home;
  const { hq, keychain } = localHq;

  const register = async (hqId: string, onApproval: () => void) =>
    enrollGateway(
      {
        startHq: hq.start,
        controlPlane: account.client,
        saveIssuedGateway: (identity) => keychain.setIssuedGateway(folder.hqId, identity),
        registerWebChatToken: localHq.webChatToken.register,
        onRegistered: () => deps.usage.track("gateway_paired"),
      },
      { hqId, displayName: await localHqLabel(folder.dir) },
      onApproval,
    );

  return createSecretStoreRecovery({
    storeDir: secrets.storeDir,
    lock: secrets.lock,
    hqToCheck: async () =>
      (await hqFolderHoldsData(folder.dir)) ? account.getUnissuedHqId() : null,
    owner: (gatewayId) =>
      hqOwner({
        getIssuedGateway: async () => ({ gatewayId }),
        getToken: account.getToken,
        listHqs: account.hqs.list,
      }),
    createStore: async () => secrets.createStore?.(),
    hq: {
      stop: () => localHq.supervisor.stop(),
      stopped: () => hqStopped(folder.dir),
      start: async () => (await localHq.isActive()) && hq.start(),
    },
    reconnect: (gatewayId) =>
      reconnectRecoveredHq({
        gatewayId,
        local: localHq.isActive,
        localGatewayId: account.getUnissuedHqId,
        accountToken: account.getToken,
        listGateways: () => account.client.listGateways(),
        register: (onApproval) => register(gatewayId, onApproval),
        restart: hq.restart,
      }),
    noticePhones: localHq.chatTokenNotice.open,
    refreshConnection: deps.watch.refreshChat,
    progress: (progress) => deps.push(bridge.onSecretStoreProgress, progress),
  });
}
