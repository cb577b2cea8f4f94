/*
 * Composes the Devices page and holds the state that its two cards share. `DeviceCards` reads the
 * status and the label, derives the HQ's name and makes one pairing. The Android row drives that
 * pairing; the device list gets the id on display and a callback that ends the pairing once it is
 * revoked.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { useAccountText } from "../../account/use-account-text.ts";
import { useRead } from "../../asking/use-read.ts";
import { api } from "../../lib/api.ts";
import { TitledCard } from "../../ui/card.tsx";
import { Page } from "../../ui/page.tsx";
import { AndroidPairing } from "./android-pairing.tsx";
import { IphonePairing } from "./iphone-pairing.tsx";
import { PairedDevices } from "./paired-devices.tsx";
import { createPairing, displayedPairingId } from "./pairing.ts";
import { RelaySettings } from "./relay-settings.tsx";

/**
 * A new `key` makes React unmount the old cards, which resets their pairing, and mount new ones
 * with fresh state.
 */
export function DeviceSettings() {
  const account = useAccountText();
  return (
    <Page
      level={2}
      title="Devices"
      description="Pair your phone and manage remote access to this HQ."
    >
      {/* Nothing that was read or shown for one account stays for the next. */}
      <DeviceCards key={account} />
    </Page>
  );
}

/**
 * A failed read counts as an empty label, so the name falls back to the id instead of staying
 * unknown.
 */
const readLabel = () => api.hqLabel().catch(() => "");

function DeviceCards() {
  const { value: registration, failure, reload } = useRead(api.controlPlaneStatus);
  const { value: isRemoved = false } = useRead(api.hqRemovedFromAccount);
  // No phone reaches an HQ that was removed from the account; the general settings tell what helps.
  const status = registration && isRemoved ? { ...registration, enrolled: false } : registration;
  const { value: label } = useRead(readLabel);
  // Undefined while the label is unread. A label of blanks with the id "7c9e6679-7425" gives
  // "7c9e6679".
  const hqName = label === undefined ? undefined : label.trim() || status?.hqId.slice(0, 8);

  const [pairing] = useState(createPairing);
  // `reset` is returned as the cleanup and does not run on mount. Without it, checks for an
  // approval would go on after the page is left.
  useEffect(() => pairing.reset, [pairing]);
  const pairingId = useStore(pairing.phase, displayedPairingId);

  return (
    <>
      <TitledCard
        level={3}
        title="Pair device"
        description="Connect the orvanta mobile app to this HQ."
      >
        <ul className="-mx-4 mt-1 -mb-4">
          <IphonePairing status={status} />
          <AndroidPairing enrolled={status?.enrolled} hqName={hqName} pairing={pairing} />
        </ul>
      </TitledCard>
      <RelaySettings status={status} failure={failure} onRetry={reload} hqName={hqName}>
        <PairedDevices displayedPairingId={pairingId} onRevoked={pairing.dropRevoked} />
      </RelaySettings>
    </>
  );
}
