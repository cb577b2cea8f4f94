import { bridge } from "../../shared/bridge-contract.ts";
import type { CloseAsk } from "../quit/close-ask.ts";
import type { QuitFlow } from "../quit/quit-flow.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerQuitChannels(
  channels: ChannelRegistry,
  deps: {
    closeAsk: CloseAsk;
    quitFlow: QuitFlow;
    hideToTray: () => void;
    saveCloseSheetSeen: (seen: boolean) => Promise<void>;
  },
): void {
  const { closeAsk, quitFlow, saveCloseSheetSeen } = deps;

  channels.on(bridge.appCloseAck, closeAsk.ack);
  channels.handle(bridge.appQuit, quitFlow.quitAlone);
  channels.handle(bridge.appHideToTray, deps.hideToTray);
  channels.handle(bridge.appQuitWithHq, (options) =>
    quitFlow.quitHqFromTray(async () => {
      if (options?.remember === true) await saveCloseSheetSeen(true);
    }),
  );
  channels.handle(bridge.appSetCloseSheetSeen, (seen) => saveCloseSheetSeen(seen === true));
}
