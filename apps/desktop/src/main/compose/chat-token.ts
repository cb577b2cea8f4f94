import { createChatTokenRotationRetry } from "../hq-lifecycle/chat-token/rotation-retry.ts";
import type { Services } from "./services.ts";

/** Keeps the account's copy of the HQ's chat token right, without which no browser can be paired. */
export function createChatTokenRepair(
  deps: Pick<Services, "home" | "localHq" | "account" | "watch" | "recovery">,
) {
  const { home, localHq, account } = deps;
  const { supervisor, webChatToken } = localHq;
  const isDue = () => supervisor.chatTokenRotationDue();

  const rotateWhenIdle = createChatTokenRotationRetry({
    isDue,
    isBusy: localHq.turnsRunning,
    restart: localHq.hq.renew,
    refresh: deps.watch.refreshChat,
  });
  const mayRepair = async () => {
    if (!(await localHq.isActive())) return false;
    const issued = (await account.getIssuedGateway()) ?? (await deps.recovery.checkedHq());
    return !issued || (await account.hqs.ownerOf(issued.gatewayId)) !== "other-account";
  };

  return {
    async afterLaunch(): Promise<void> {
      if (await mayRepair()) await webChatToken.repair(isDue);
    },
    async afterSignIn(): Promise<void> {
      if (!(await home.setup.isConfigured()) || !(await mayRepair())) return;
      await webChatToken.repair(isDue);
      await rotateWhenIdle();
    },
  };
}
