/*
 * Lists the devices paired with this HQ and lets each be revoked. The rows are the list from the
 * account, plus the pairing on display if it is not listed yet, minus what was revoked here. A
 * revoke goes through one shared write, whose failure shows below the list, and on success it
 * tells the parent and reads the list again.
 */
import { Globe, Smartphone } from "lucide-react";
import { useState } from "react";
import type { PairedDevice } from "../../../shared/account.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useRead } from "../../asking/use-read.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useTrustedPhone } from "../../connection/trusted-phone.tsx";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { localDateAndClock } from "../../words/times.ts";
import { CardPart } from "../card-parts.tsx";

interface PairedDevicesProps {
  /** The pairing whose code is on the screen: it can be revoked before the account lists it. */
  readonly displayedPairingId: string | null;
  /**
   * Called only after the revoke went through, with the id of any device, so the receiver has to
   * check whether it is the one on display.
   */
  readonly onRevoked: (deviceId: string) => void;
}

export function PairedDevices({ displayedPairingId, onRevoked }: PairedDevicesProps) {
  const { value: listed, failure, reload, refresh } = useRead(api.devicesList);
  const trusted = useTrustedPhone();
  // The rest happens on the phone, and meanwhile somebody may be watching here.
  useKeptFresh(refresh);
  // A list that is there outlives a missed read: the next one comes by itself.
  const hasFailed = failure !== null && !listed;
  const revoking = useWrite(["The device", "revoked"]);
  // Their rows go at once, also when the list can't be read again.
  const [revokedIds, setRevokedIds] = useState<readonly string[]>([]);

  // The order matters: if `devicesRevoke` throws, nothing after it runs, so the row stays and the
  // failure is shown. Only a finished revoke hides the row and ends a pairing on display.
  const revoke = (deviceId: string) =>
    revoking.run(async () => {
      await api.devicesRevoke(deviceId);
      setRevokedIds((ids) => [...ids, deviceId]);
      onRevoked(deviceId);
      reload();
    });

  const devices = withDisplayedPairing(listed ?? [], displayedPairingId).filter(
    ({ id }) => !revokedIds.includes(id),
  );
  return (
    <CardPart>
      <h4 className="font-medium">Paired devices</h4>
      {hasFailed && <ReadFailure onRetry={reload}>Could not load the paired devices.</ReadFailure>}
      {!hasFailed && !listed && <Reading>Loading devices…</Reading>}
      {listed && devices.length === 0 && (
        <p className="text-ink-muted">
          No devices paired yet.
          {trusted.state === "some" &&
            " Your trusted phone appears here once it has opened this HQ."}
        </p>
      )}
      {devices.length > 0 && (
        <ul className="flex flex-col gap-3">
          {devices.map((device) => (
            <DeviceRow
              key={device.id}
              device={device}
              busy={revoking.busy}
              onRevoke={() => revoke(device.id)}
            />
          ))}
        </ul>
      )}
      <FailureLine>{revoking.failure}</FailureLine>
    </CardPart>
  );
}

/**
 * `busy` comes from the write that all rows share, so one running revoke disables every button.
 * The label for screen readers adds name and time, because the visible word is the same in each
 * row.
 */
function DeviceRow(props: { device: PairedDevice; busy: boolean; onRevoke: () => void }) {
  const { device, busy, onRevoke } = props;
  const name = deviceName(device);
  const paired = pairedLabel(device.createdAt);
  const Icon = device.clientKind === "web" ? Globe : Smartphone;
  return (
    <li className="flex items-center gap-3">
      <Icon className="size-4 shrink-0 text-ink-faint" />
      <div className="wrap-anywhere min-w-0 grow">
        <p>{name}</p>
        {paired && <p className="text-ink-faint text-small">{paired}</p>}
      </div>
      <Button
        size="small"
        disabled={busy}
        aria-label={paired ? `Revoke ${name} (${paired})` : `Revoke ${name}`}
        onClick={onRevoke}
      >
        Revoke
      </Button>
    </li>
  );
}

/**
 * A label of nothing but blanks counts as none: " " with the kind "web" gives "Web browser".
 */
function deviceName({ label, clientKind }: PairedDevice): string {
  if (label?.trim()) return label.trim();
  if (clientKind === "web") return "Web browser";
  return clientKind === "mobile" ? "Phone" : "Unnamed device";
}

function pairedLabel(createdAt: string | undefined): string | null {
  const time = localDateAndClock(createdAt);
  return time && `Paired ${time}`;
}

/**
 * With an empty list and the id "p" the result is one mobile entry without label or time, shown as
 * "Phone". Once the account lists "p", its own entry is used and no second row appears.
 */
function withDisplayedPairing(
  devices: readonly PairedDevice[],
  pairingId: string | null,
): readonly PairedDevice[] {
  if (pairingId === null || devices.some(({ id }) => id === pairingId)) return devices;
  return [...devices, { id: pairingId, label: "", clientKind: "mobile" }];
}
