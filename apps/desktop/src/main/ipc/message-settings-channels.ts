import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

const LANGUAGE = /^[A-Za-z-]{2,8}$/;

/** How the HQ takes what the user says while an agent works, and in which language. */
export function registerMessageSettingsChannels(
  channels: ChannelRegistry,
  hq: ActiveHq["client"],
): void {
  channels.handle(bridge.messageRoutingGetConfig, async () => (await hq()).messageRoutingConfig());
  channels.handle(bridge.messageRoutingSetMode, async (mode) => {
    if (mode !== "auto" && mode !== "ask") throw new Error('mode must be "auto" or "ask"');
    return (await hq()).updateMessageRoutingConfig({ mode });
  });

  channels.handle(bridge.speechGetLanguage, async () => (await hq()).sttLanguage());
  channels.handle(bridge.speechSetLanguage, async (language) => {
    if (language !== null && !(typeof language === "string" && LANGUAGE.test(language))) {
      throw new Error("Choose a language from the list.");
    }
    return (await hq()).setSttLanguage(language);
  });
}
