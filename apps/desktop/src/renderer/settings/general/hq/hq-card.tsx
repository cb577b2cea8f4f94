import { useEffect, useMemo, useRef, useState } from "react";
import { useAccountText } from "../../../account/use-account-text.ts";
import { useRead } from "../../../asking/use-read.ts";
import { useFocusAfter } from "../../../hands/use-focus-after.ts";
import { useHqName } from "../../../hq-state/hq-name.ts";
import { useIsRemoteHq } from "../../../hq-state/use-hq-capability.ts";
import { api } from "../../../lib/api.ts";
import { bringIntoView } from "../../../ui/bring-into-view.ts";
import { Button } from "../../../ui/button.tsx";
import { TitledCard } from "../../../ui/card.tsx";
import { FailureNotice } from "../../../ui/failure-notice.tsx";
import { Notice } from "../../../ui/notice.tsx";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { CardPart } from "../../card-parts.tsx";
import { AccountHqList } from "./account-hq-list.tsx";
import { GatewayRuntimeSettings } from "./gateway-runtime-settings.tsx";
import { HqDetails } from "./hq-details.tsx";
import { HqName } from "./hq-name.tsx";
import { HqRestartControls } from "./hq-restart-controls.tsx";
import { HqSetup } from "./hq-setup.tsx";
import { ResetHq } from "./reset-hq.tsx";
import { useHqPulse } from "./use-hq-pulse.ts";

/** The HQ on this Mac and its place in the account. */
export function HqCard() {
  const pulse = useHqPulse();
  // The organisation that the HQs belong to is known a moment after the user.
  const account = useAccountText();
  const { value: status, failure, reload } = useRead(api.controlPlaneStatus);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the HQ's own account can tell
  const [readRemoved, readLabel] = useMemo(
    () => [() => api.hqRemovedFromAccount(), () => api.hqLabel()] as const,
    [account],
  );
  const { value: removedFromAccount } = useRead(readRemoved);
  const { value: accountLabel, put: setLabel } = useRead(readLabel);
  const isRemote = useIsRemoteHq();
  // The account may take seconds to say what it calls this HQ.
  const { name: localName } = useHqName();
  const label = accountLabel ?? (isRemote ? null : localName) ?? "";
  const [settingUp, setSettingUp] = useState(false);
  if (settingUp && status?.enrolled) setSettingUp(false);
  // The set-up's part of the card goes with its end. A new HQ is named next.
  const nameField = useRef<HTMLInputElement>(null);
  useFocusAfter(settingUp, nameField);
  useEffect(() => {
    if (!settingUp) return;
    return () => bringIntoView(nameField.current);
  }, [settingUp]);

  return (
    <TitledCard
      level={3}
      title="HQ"
      description={
        isRemote
          ? "Your phone and your web browser show this name."
          : "Your phone and your web browser show this name. The HQ runs your crewlet on this Mac."
      }
    >
      {isRemote && (
        <Notice>
          You are connected to a remote HQ. The name, id, data folder and Reset HQ below belong to
          the HQ on this computer.
        </Notice>
      )}
      <HqName
        saved={label}
        canRename={status?.enrolled}
        onRenamed={setLabel}
        fieldRef={nameField}
      />
      {failure !== null && <ReadFailure onRetry={reload}>{failure}</ReadFailure>}
      <HqDetails pulse={pulse} account={status} />
      {removedFromAccount && (
        <CardPart>
          <FailureNotice>This HQ was removed from your account.</FailureNotice>
          <ResetHq>
            Your phone and web browser cannot reach it. Reset HQ makes a new HQ on this Mac and runs
            setup again. Your agents and conversations stay in the old HQ folder.
          </ResetHq>
        </CardPart>
      )}
      {status && !status.enrolled && (
        <CardPart>
          <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
            <div>
              <p>This Mac's HQ is not set up for remote access yet.</p>
              {!settingUp && (
                <p className="text-ink-muted">
                  Setup restarts the HQ and interrupts agents at work.
                </p>
              )}
            </div>
            {!settingUp && <Button onClick={() => setSettingUp(true)}>Set up remote access</Button>}
          </div>
          {settingUp && <HqSetup />}
        </CardPart>
      )}
      <AccountHqList key={account} />
      <HqRestartControls pulse={pulse} />
      <GatewayRuntimeSettings />
      <CardPart>
        <ResetHq>
          Makes a new HQ on this Mac and runs setup again. Your old agents stay in the old folder.
        </ResetHq>
      </CardPart>
    </TitledCard>
  );
}
