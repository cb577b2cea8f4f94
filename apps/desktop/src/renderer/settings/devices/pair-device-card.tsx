/*
 * Lays out the pairing card with the iPhone row above the Android one. Both work from the same
 * status, and the Android row passes on an unread one as `enrolled` undefined.
 */
import type { ControlPlaneStatus } from "../../../shared/account.ts";
import { TitledCard } from "../../ui/card.tsx";
import { AndroidPairing } from "./android-pairing.tsx";
import { IphonePairing } from "./iphone-pairing.tsx";
import type { Pairing } from "./pairing.ts";

interface PairDeviceCardProps {
  /** None until it is read. */
  readonly status: ControlPlaneStatus | undefined;
  readonly hqName: string | undefined;
  /**
   * Belongs to the caller; this card neither creates nor resets it.
   */
  readonly pairing: Pairing;
}

export function PairDeviceCard({ status, hqName, pairing }: PairDeviceCardProps) {
  return (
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
  );
}
