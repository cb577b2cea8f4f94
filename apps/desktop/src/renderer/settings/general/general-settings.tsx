import { useAccountText } from "../../account/use-account-text.ts";
import { AppVersion } from "../../ui/app-version.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { Page } from "../../ui/page.tsx";
import { AccountCard } from "./account-card.tsx";
import { CompanionSettings } from "./companion-settings.tsx";
import { ComposerSettings } from "./composer-settings.tsx";
import { HqCard } from "./hq/hq-card.tsx";
import { UsageDataSetting } from "./usage-data-setting.tsx";
import { VoiceInputSettings } from "./voice-input-settings.tsx";

export function GeneralSettings() {
  // When the account changes on this page, the card with its preference begins anew.
  const account = useAccountText();

  return (
    <Page level={2} title="General" description="Application, HQ, and desktop companion settings.">
      <AccountCard />
      <HqCard />
      <ComposerSettings />
      <VoiceInputSettings />
      <CompanionSettings />
      <UsageDataSetting key={account} />
      <TitledCard level={3} title="About">
        <AppVersion size="sm" />
      </TitledCard>
    </Page>
  );
}
