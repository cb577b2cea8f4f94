import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { useAccountAuth } from "../../account/use-account-auth.ts";
import { api } from "../../lib/bridge.ts";
import { TitledCard } from "../../ui/card.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { useRead } from "../use-read.ts";
import { SET_UP_REMOTE_ACCESS } from "./device-words.ts";
import { PairDeviceCard } from "./pair-device-card.tsx";
import { PairedDevices } from "./paired-devices.tsx";
import { createPairing, displayedPairingId } from "./pairing.ts";

export function DeviceSettings() {
  const { userId } = useAccountAuth();
  return (
    <Page
      level={2}
      title="Devices"
      description="Pair your phone and manage remote access to this HQ."
    >
      {/* Nothing that was read or shown for one account stays for the next. */}
      <DeviceCards key={userId ?? ""} />
    </Page>
  );
}

const readStatus = () => api().controlPlaneStatus();
const readLabel = () =>
  api()
    .hqLabel()
    .catch(() => "");

function DeviceCards() {
  const { value: status, failure, reload } = useRead(readStatus);
  const { value: label } = useRead(readLabel);
  const hqName = label === undefined ? undefined : label.trim() || status?.hqId.slice(0, 8);

  const [pairing] = useState(createPairing);
  useEffect(() => pairing.reset, [pairing]);
  const pairingId = useStore(pairing.phase, displayedPairingId);

  return (
    <>
      <PairDeviceCard status={status} hqName={hqName} pairing={pairing} />
      <TitledCard
        level={3}
        title="Remote access"
        description="Turn on remote access to reach your crewlet from your phone and the web."
      >
        {failure !== null && <ReadFailure onRetry={reload}>{failure}</ReadFailure>}
        {!status && failure === null && <Reading>Checking this HQ…</Reading>}
        {status?.enrolled === false && <p>{SET_UP_REMOTE_ACCESS}</p>}
        {status?.enrolled && !status.signedIn && (
          <p>Your phones stay paired. Sign in to change remote access.</p>
        )}
        {status?.enrolled && status.signedIn && (
          <>
            <p className="wrap-anywhere flex items-center gap-2">
              <span className="size-2 shrink-0 rounded-full bg-good" />
              HQ ready: {hqName ?? "…"}
            </p>
            <PairedDevices displayedPairingId={pairingId} onRevoked={pairing.dropRevoked} />
          </>
        )}
      </TitledCard>
    </>
  );
}
