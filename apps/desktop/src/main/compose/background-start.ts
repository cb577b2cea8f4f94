import { logFailedRefresh } from "../hq-lifecycle/watch/chat-recovery.ts";
import { inBackground } from "../lib/in-background.ts";
import type { TrayService } from "../tray/tray-service.ts";
import type { ChatTokenRepair } from "./chat-token.ts";
import type { HqWatch } from "./hq-watch.ts";
import type { LocalHqServices } from "./local-hq.ts";
import type { SetupServices } from "./setup.ts";
import type { UsageData } from "./usage-data.ts";

interface Services {
  readonly localHq: LocalHqServices;
  readonly setup: SetupServices;
  readonly watch: HqWatch;
  readonly chatToken: ChatTokenRepair;
  readonly tray: TrayService;
  readonly usage: UsageData;
}

/** What runs beside the first window: the tray, the HQ of a finished set-up, and the watch over it. */
export async function startInBackground(services: Services): Promise<void> {
  const { setup, watch, tray } = services;
  tray.start();
  const isConfigured = await setup.completion.isConfigured();
  if (isConfigured) await bringBackHq(services);
  else console.info(FIRST_RUN);
  watch.start();
  if (isConfigured) services.usage.startSession();
}

const FIRST_RUN =
  "[km] first-run detected (not configured) — no HQ start and no keychain read before the wizard";

async function bringBackHq({ localHq, watch, chatToken }: Services): Promise<void> {
  const isLocal = await localHq.isActive();
  if (isLocal) {
    try {
      await localHq.hq.start();
    } catch (error) {
      console.error("Gateway startup failed on KM launch:", error);
    }
  }
  await watch.refreshChat().catch(logFailedRefresh);
  if (isLocal) inBackground(chatToken.afterLaunch(), "[km] chat token repair failed on launch:");
}
