import { AppVersion } from "../../ui/app-version.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { Page } from "../../ui/page.tsx";
import { ComposerSettings } from "./composer-settings.tsx";

export function GeneralSettings() {
  return (
    <Page level={2} title="General" description="Application, HQ, and desktop companion settings.">
      <ComposerSettings />
      <TitledCard level={3} title="About">
        <AppVersion size="sm" />
      </TitledCard>
    </Page>
  );
}
