import { useRef, useState } from "react";
import type { AnalyticsPreference } from "../../../shared/account.ts";
import { useRead } from "../../asking/use-read.ts";
import { SAVE_FAILED, useWrite } from "../../asking/use-write.ts";
import { api } from "../../lib/api.ts";
import { TitledCard } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { ReadFailure } from "../../ui/read-state.tsx";

/** The preference is the account's: without one there is none. */
async function readPreference(): Promise<AnalyticsPreference | null> {
  const status = await api.controlPlaneStatus().catch(() => null);
  return status?.signedIn ? api.analyticsGetPreference() : null;
}

export function UsageDataSetting() {
  const { value: preference, failure, reload, put } = useRead(readPreference);
  const saving = useWrite(["“Usage data”", "saved"], SAVE_FAILED);
  const [chosen, setChosen] = useState(false);
  const isShown = useRef(false);
  // Once shown it stays while it is read again.
  if (preference !== undefined) isShown.current = preference?.available === true;
  isShown.current ||= failure !== null;
  if (!isShown.current) return null;

  const save = (next: boolean) => {
    setChosen(next);
    saving.run(async () => put({ available: true, enabled: await api.analyticsSetEnabled(next) }));
  };

  return (
    <TitledCard
      level={3}
      title="Usage data"
      description="Helps us see which features are used. Never includes your messages, files or keys. Applies to all your devices."
    >
      <Checkbox
        checked={saving.busy ? chosen : preference?.enabled === true}
        disabled={!preference || saving.busy}
        onChange={save}
      >
        Share usage data
      </Checkbox>
      {failure !== null && <ReadFailure onRetry={reload}>Could not load this setting.</ReadFailure>}
      <FailureLine>{saving.failure}</FailureLine>
    </TitledCard>
  );
}
