import { setImmediate } from "node:timers/promises";
import { isKeychainRefusal } from "../hq-connection/management/told-failure.ts";
import { inBackground } from "../lib/in-background.ts";
import type { Running } from "./services.ts";

/** What runs beside the first window: the tray, the HQ of a finished set-up, and the watch over it. */
export async function startInBackground(services: Running): Promise<void> {
  const { home, watch, tray } = services;
  // The window is on its way first.
  await setImmediate();
  tray.start();
  const isConfigured = await home.setup.isConfigured();
  await startHqIfDue(services, isConfigured);
  watch.start();
  if (isConfigured) services.usage.startSession();
}

async function startHqIfDue(services: Running, isConfigured: boolean): Promise<void> {
  const { localHq, recovery } = services;
  const { gate, secretStore } = localHq;
  if (gate.blocked !== null) {
    console.warn(`[km] no HQ start: ${gate.blocked}`);
  } else if (await recovery.pending()) {
    console.info("[km] secure store recovery: finishing the unlock that a quit or crash cut off");
    void recovery.resume();
  } else if (secretStore.reason) {
    console.warn(`[km] no HQ start: secure store locked (${secretStore.reason})`);
  } else if (isConfigured) {
    await bringBackHq(services);
  } else {
    console.info(FIRST_RUN);
  }
}

const FIRST_RUN =
  "[km] first-run detected (not configured) — no HQ start and no keychain read before the wizard";

async function bringBackHq({ localHq, watch, chatToken }: Running): Promise<void> {
  const isRefused = await localHq.hq.bringBack().then(
    () => false,
    (error: Error) => {
      console.error("Gateway startup failed on KM launch:", error);
      return isKeychainRefusal(error.cause);
    },
  );
  if (localHq.secretStore.reason) return;
  await watch.refreshChat();
  // It reads the keychain, which would ask its user again at once.
  if (isRefused) return;
  inBackground(chatToken.afterLaunch(), "[km] chat token repair failed on launch:");
}
