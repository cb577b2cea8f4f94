import { powerMonitor } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayStatus, HqHealth } from "../../shared/hq.ts";
import { createChatRecovery } from "../hq-connection/watch/chat-recovery.ts";
import { createGatewayPoller } from "../hq-connection/watch/health-poller.ts";
import { endWiresElsewhere, endWiresOfLostAddresses } from "../hq-connection/wires/wires.ts";
import { quietInterval } from "../lib/timers.ts";
import type { Services } from "./services.ts";

const NETWORK_LOOK_MS = 3000;

/** Follows the active HQ: what its health means for the pages, the chat, the tray and its process. */
export function watchHq(
  deps: Pick<Services, "mainWindow" | "localHq" | "connection" | "tray" | "push"> & {
    /** A page waits for an answer. An HQ that nobody hears meanwhile would pass for dead. */
    callsRunning: () => boolean;
  },
) {
  const { localHq, tray, push } = deps;
  const { activeHq, runtime } = deps.connection;
  const pushStatus = () => push(bridge.gatewayOnStatus, poller.status);

  const chatRecovery = createChatRecovery({
    async connect() {
      const online = await runtime.connect();
      // By now the HQ has said what it can do, and the pages ask for that with each status.
      if (online) pushStatus();
      return online;
    },
    isHealthy: () => !localHq.gate.shuttingDown && poller.status === "healthy",
  });

  const onStatus = (status: GatewayStatus, health?: HqHealth) => {
    pushStatus();
    tray.setPollerStatus(status);
    // A start has connected already. Connecting again would cut off what is on its way.
    const isConnected =
      health?.startedAt !== undefined && health.startedAt === runtime.onlineWith();
    if (status === "healthy" && !isConnected) void chatRecovery.refresh();
    if (status === "unhealthy") {
      chatRecovery.stop();
      void runtime.goOffline();
    }
  };
  const poller = createGatewayPoller({
    getClient: activeHq.runningClient,
    isSeen() {
      const window = deps.mainWindow.live();
      return deps.callsRunning() || (window?.isVisible() === true && !window.isMinimized());
    },
    onStatus,
    onConnector: (change) => push(bridge.onMcpStatusChanged, change),
    onPoll: localHq.onPoll,
  });

  // No connection can be trusted after a sleep, and none says so by itself.
  powerMonitor.on("resume", () => {
    endWiresElsewhere();
    push(bridge.onChatReconnectNow);
    // The chat is online before the first poll.
    const isUp = poller.status === "healthy" || runtime.onlineWith() !== undefined;
    if (isUp) void chatRecovery.refresh();
  });

  quietInterval(endWiresOfLostAddresses, NETWORK_LOOK_MS);

  return {
    status: () => poller.status,
    /** With it the pages ask whether it takes a hand to start the HQ. */
    pushStatus,
    start() {
      poller.start();
      // An HQ that is up already would pass for a starting one until the first poll.
      if (runtime.onlineWith() !== undefined) void poller.pollNow();
    },
    pollNow: poller.pollNow,
    noteAbsence: poller.noteAbsence,
    forgetConnector: poller.forgetConnector,
    stop() {
      chatRecovery.stop();
      poller.stop();
    },
    /** After a start of the HQ, which would otherwise pass for ill until the next poll. */
    async refreshChat() {
      await chatRecovery.refresh();
      await poller.pollNow();
    },
    /** After the user chose another HQ: the pages start over, connected or not. */
    async refreshSwitchedHq() {
      try {
        // Otherwise the last HQ's health would stand for the new one until that has answered.
        poller.forgetHq();
        await runtime.leaveLastHq();
        await poller.pollNow();
        await chatRecovery.refresh();
      } finally {
        pushStatus();
      }
    },
  };
}
