import { useState } from "react";
import { useAccountText } from "../../account/use-account-text.ts";
import { AppVersion } from "../../ui/app-version.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { Page } from "../../ui/page.tsx";
import { AccountCard } from "./account-card.tsx";
import { CompanionSettings } from "./companion-settings.tsx";
import { ComposerSettings } from "./composer-settings.tsx";
import { GatewayRuntimeSettings } from "./hq/gateway-runtime-settings.tsx";
import { HqCard } from "./hq/hq-card.tsx";
import { HqRestartControls } from "./hq/hq-restart-controls.tsx";
import { UsageDataSetting } from "./usage-data-setting.tsx";
import { VoiceInputSettings } from "./voice-input-settings.tsx";

export function GeneralSettings() {
  // The account and the HQ can both change on this page; the cards that are theirs then begin anew.
  const account = useAccountText();
  const [hqSwitches, setHqSwitches] = useState(0);

  return (
    <Page level={2} title="General" description="Application, HQ, and desktop companion settings.">
      <AccountCard />
      <HqCard>
        <HqRestartControls />
        <GatewayRuntimeSettings onSwitched={() => setHqSwitches((count) => count + 1)} />
      </HqCard>
      <ComposerSettings />
      <VoiceInputSettings key={hqSwitches} />
      <CompanionSettings />
      <UsageDataSetting key={account} />
      <TitledCard level={3} title="About">
        <AppVersion size="sm" />
      </TitledCard>
    </Page>
  );
}
