import { hqOwner } from "../account/hq-owner.ts";
import { createChatTokenRotationRetry } from "../hq-lifecycle/chat-token/rotation-retry.ts";
import type { SecretStoreRecovery } from "../hq-lifecycle/secrets/recovery/recovery.ts";
import type { AccountServices } from "./account.ts";
import type { DataHome } from "./data-home.ts";
import type { HqWatch } from "./hq-watch.ts";
import type { LocalHqServices } from "./local-hq.ts";

export type ChatTokenRepair = ReturnType<typeof createChatTokenRepair>;

/** Keeps the account's copy of the HQ's chat token right, without which no browser can be paired. */
export function createChatTokenRepair(deps: {
  home: DataHome;
  localHq: LocalHqServices;
  account: AccountServices;
  watch: HqWatch;
  recovery: SecretStoreRecovery;
}) {
  const { home, localHq, account } = deps;
  const { supervisor, webChatToken } = localHq;
  const isDue = () => supervisor.chatTokenRotationDue();

  const rotateWhenIdle = createChatTokenRotationRetry({
    isDue,
    isBusy: localHq.turnsRunning,
    restart: localHq.hq.restart,
    refresh: deps.watch.refreshChat,
  });
  const getIssuedGateway = async () =>
    (await account.getIssuedGateway()) ?? deps.recovery.checkedHq();
  const isForeign = async () =>
    (await hqOwner({ ...account, getIssuedGateway, listHqs: account.hqs.list })) ===
    "other-account";

  return {
    async afterLaunch(): Promise<void> {
      if (!(await isForeign())) await webChatToken.repair(isDue);
    },
    async afterSignIn(): Promise<void> {
      if (!(await home.setup.isConfigured()) || !(await localHq.isActive())) return;
      if (await isForeign()) return;
      await webChatToken.repair(isDue);
      await rotateWhenIdle();
    },
  };
}
