import { app, powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { isLocalHqInUse } from "../../shared/settings.ts";
import { notify } from "../desktop/notify.ts";
import { createChatTokenNotice } from "../hq-lifecycle/chat-token/rotation-notice.ts";
import { createWebChatToken } from "../hq-lifecycle/chat-token/web-chat-token.ts";
import type { HqFolder } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import { localHqLabel } from "../hq-lifecycle/data-home/hq-label.ts";
import { createKeychainRetry } from "../hq-lifecycle/keychain/keychain-retry.ts";
import { resolveGatewayPorts } from "../hq-lifecycle/process/fixed-ports.ts";
import {
  readBundledHqBuild,
  readBundledHqVersion,
  resolveProjectRoot,
} from "../hq-lifecycle/process/hq-program.ts";
import { makePackagedSpawner } from "../hq-lifecycle/process/spawner.ts";
import type { SecretStoreRecovery } from "../hq-lifecycle/secrets/recovery/recovery.ts";
import { createStartGate } from "../hq-lifecycle/start-gate.ts";
import { createHqCrashRestart } from "../hq-lifecycle/supervisor/crash-restart.ts";
import { GatewaySupervisor } from "../hq-lifecycle/supervisor/gateway-supervisor.ts";
import type { SupervisorOptions } from "../hq-lifecycle/supervisor/hq-context.ts";
import { createLocalHq } from "../hq-lifecycle/supervisor/local-hq.ts";
import { describeHqEnd } from "../hq-lifecycle/supervisor/start-error.ts";
import { localTurnsRunning } from "../hq-lifecycle/supervisor/turns-running.ts";
import { inBackground } from "../lib/in-background.ts";
import type { Services } from "./services.ts";

/** The HQ of this computer: its keys, its process, and what brings it back. */
export async function superviseLocalHq(
  deps: Pick<Services, "home" | "controlPlane" | "push" | "scriptFolder"> & {
    /** The user wants to see what happened. */
    onNoticeClicked: () => void;
    recovery: () => SecretStoreRecovery;
    pollNow: () => Promise<void>;
  },
) {
  const { controlPlane, push } = deps;
  const { folder, settings } = deps.home;
  const { isPackaged } = app;
  const { resourcesPath } = process;

  const { keychain, lock: secretStore } = deps.home.secrets;
  secretStore.onLock(() => push(bridge.onSetupChanged));
  const gate = createStartGate(secretStore, deps.home.olderData);
  const isActive = async () => isLocalHqInUse(await settings.get());
  const readLocalLabel = () => localHqLabel(folder.dir);

  /** Shows a notice with the HQ's current name. */
  const tell = (title: string, body: (hq: string) => string) =>
    inBackground(
      readLocalLabel().then((hq) => notify(title, body(hq), deps.onNoticeClicked)),
      "[hq] no notice could be shown:",
    );
  const tellOfUpdate = () =>
    tell(
      "orvanta HQ updated",
      (hq) => `${hq} now uses HQ ${supervisor.versionStatus?.runningVersion}.`,
    );

  const bringBack = () => hq.bringBack();

  const keychainRetry = createKeychainRetry({
    async start() {
      if (await deps.recovery().pending()) await deps.recovery().resume();
      else if (!(await bringBack())) {
        const { gatewayConnection: profile = { mode: "local" } } = await settings.get();
        await deps.home.remoteHqs.secrets(profile);
        return false;
      }
      return supervisor.waitingForKeychain;
    },
    onEnd: () => push(bridge.onSetupChanged),
  });
  powerMonitor.on("unlock-screen", keychainRetry.poke);
  app.on("browser-window-focus", keychainRetry.poke);

  const crashRestart = createHqCrashRestart({
    async mayStart() {
      try {
        gate.assertHqMayStart();
        // The HQ starts as soon as the keychain answers, so no notice says that it didn't.
        return !supervisor.waitingForKeychain && (await isActive());
      } catch {
        return false;
      }
    },
    start: bringBack,
    isHqGone: () => supervisor.localHqGone(),
    whyItEnded: () => describeHqEnd(folder.dir),
    onGivenUp() {
      console.warn("[hq] the HQ did not start again after 3 tries; telling the person");
      tell(
        "orvanta HQ stopped",
        (hq) => `${hq} did not start again. Your agents stopped. Open orvanta to start it.`,
      );
      // The pages look again, and offer to start it.
      push(bridge.gatewayOnStatus, "unhealthy");
    },
  });
  const chatTokenNotice = createChatTokenNotice(folder.dir, isActive, () =>
    push(bridge.onChatTokenRotated),
  );
  const webChatToken = createWebChatToken({
    getIssuedGateway: () => supervisor.getIssuedGateway(),
    getChatToken: () => supervisor.getChatToken(),
    getAccountToken: controlPlane.token.getToken,
    controlPlane: controlPlane.client,
  });

  const projectRoot = resolveProjectRoot({
    isPackaged,
    resourcesPath,
    scriptDir: deps.scriptFolder,
  });
  const options = {
    folder,
    takeRelayIdentity: deps.home.olderData.takeRelayIdentity,
    projectRoot,
    bundledHqVersion: await readBundledHqVersion(projectRoot),
    bundledHqBuild: readBundledHqBuild(projectRoot),
    controlPlaneUrl: controlPlane.baseUrl,
    ports: resolveGatewayPorts(),
    keychain,
    spawn: makePackagedSpawner({ isPackaged, resourcesPath }),
    onHqUpdated: tellOfUpdate,
    onKeychainWait: keychainRetry.arm,
    onHqExited({ pid, code, signal }) {
      console.warn(`[hq] HQ pid ${pid} exited by itself (code ${code}, signal ${signal})`);
      inBackground(crashRestart.onHqExited(code), RESTART_FAILED);
    },
    uploadChatToken: webChatToken.upload,
    onChatTokenRotated: chatTokenNotice.open,
  } satisfies SupervisorOptions;
  const supervisor = new GatewaySupervisor(options);
  const hq = createLocalHq(supervisor, gate, {
    isInUse: isActive,
    // It would pass for ill until the next poll.
    onBack: deps.pollNow,
    crashRestart,
  });

  return {
    hq,
    tellOfUpdate,
    gate,
    supervisor,
    keychain,
    keychainRetry,
    secretStore,
    /** Stops the HQ of any folder on this computer, also one that this run doesn't supervise. */
    stopHqIn: (other: HqFolder) =>
      other.hqId === folder.hqId
        ? supervisor.stop()
        : new GatewaySupervisor({ ...options, folder: other }).stop(),
    readLocalLabel,
    chatTokenNotice,
    webChatToken,
    /** Whether the pages work with it, and not with a remote one. */
    isActive,
    isHqElsewhere: async () => !(await isActive()),
    turnsRunning: () => localTurnsRunning(hq.running),
    givenUpFor: async () => ((await isActive()) ? hq.stoppedFor() : null),
    onPoll: (status: Parameters<typeof crashRestart.onPoll>[0]) =>
      inBackground(crashRestart.onPoll(status), RESTART_FAILED),
  };
}

const RESTART_FAILED = "[hq] the HQ restart after an exit failed:";
