import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import type { DirectHq } from "./direct-hq.ts";

const LANGUAGE = /^[A-Za-z-]{2,8}$/;

/** How the HQ takes what the user says while an agent works, and in which language. */
export function registerMessageSettingsChannels(
  channels: ChannelRegistry,
  directHq: DirectHq,
): void {
  channels.handle(bridge.messageRoutingGetConfig, async () =>
    (await directHq("Message routing")).messageRoutingConfig(),
  );
  channels.handle(bridge.messageRoutingSetMode, async (mode) => {
    const hq = await directHq("Message routing");
    if (mode !== "auto" && mode !== "ask") throw new Error('mode must be "auto" or "ask"');
    return hq.updateMessageRoutingConfig({ mode });
  });

  channels.handle(bridge.speechGetLanguage, async () =>
    (await directHq("Voice input")).sttLanguage(),
  );
  channels.handle(bridge.speechSetLanguage, async (language) => {
    const hq = await directHq("Voice input");
    if (language !== null && !(typeof language === "string" && LANGUAGE.test(language))) {
      throw new Error("Choose a language from the list.");
    }
    return hq.setSttLanguage(language);
  });
}
