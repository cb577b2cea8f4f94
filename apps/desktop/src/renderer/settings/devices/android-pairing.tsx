/*
 * Draws the Android row of the pairing card from the phase of a pairing store that is created
 * elsewhere and handed in. Two early returns come first, one for an HQ without remote access and
 * one for a remote HQ in use. After them the kind of the phase picks the advice, the button and
 * the panel below it. Control flows back only through the button, which calls `showQrCode`; the
 * store then moves on and the row follows.
 */
import { useStore } from "zustand";
import type { RelayPairingInfo } from "../../../shared/account.ts";
import { approvalCode } from "../../../shared/phones.ts";
import { BesideCode } from "../../connection/beside-code.tsx";
import { useIsRemoteHq } from "../../hq-state/use-hq-capability.ts";
import { useNow } from "../../lib/use-now.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Notice } from "../../ui/notice.tsx";
import { QrPicture } from "../../ui/qr-picture.tsx";
import { formatCountdown } from "../../words/durations.ts";
import { type Pairing, type PairingPhase, type PendingPairing, qrPayload } from "./pairing.ts";
import { Platform } from "./platform.tsx";
import { SetUpRemoteAccess } from "./set-up-remote-access.tsx";

/**
 * Keyed by the kinds of `PairingPhase`, so a new kind does not compile until it has its advice.
 * `idle` and `minting` share a sentence, which keeps the text still while the code is being made.
 */
const ADVICE: Record<PairingPhase["kind"], string> = {
  idle: "select Show QR code, then scan it in the orvanta app.",
  minting: "select Show QR code, then scan it in the orvanta app.",
  approving: "approve the pairing on your trusted device, then scan the QR code that appears here.",
  ready: "scan this QR code in the orvanta app.",
};

interface AndroidPairingProps {
  /**
   * Undefined until the status is read. Only a plain `false` leads to the setup notice, so that
   * notice does not flash up while the read is under way.
   */
  readonly enrolled: boolean | undefined;
  readonly hqName: string | undefined;
  readonly pairing: Pairing;
}

/** These phones get the way to the HQ, and its keys, from a code. */
export function AndroidPairing({ enrolled, hqName, pairing }: AndroidPairingProps) {
  const phase = useStore(pairing.phase);
  // Only `idle` carries a message, so the words of the last attempt go away as soon as the next
  // one enters `minting`.
  const message = phase.kind === "idle" ? phase.message : undefined;
  const isElsewhere = useIsRemoteHq();

  // Either source is enough: the status that was read, or an attempt that failed with the kind
  // `notEnrolled`. The hooks stand above this return because React needs them to run in the same
  // order on every render.
  if (enrolled === false || message?.kind === "notEnrolled") {
    return (
      <Platform name="Android" advice="scan the QR code that appears here after setup.">
        <SetUpRemoteAccess />
      </Platform>
    );
  }

  // Comes after the check for enrolment, so an HQ without remote access shows its setup notice
  // even while a remote HQ is in use.
  if (isElsewhere) {
    return (
      <Platform name="Android" advice="switch to this computer's HQ before pairing a phone." />
    );
  }

  const isMinting = phase.kind === "minting";
  // Stays in place, busy, during `minting`. In `approving` and `ready` this is `false`, and the
  // row has no action.
  const button = (phase.kind === "idle" || isMinting) && (
    <Button busy={isMinting} onClick={pairing.showQrCode}>
      {isMinting ? "Creating QR code…" : "Show QR code"}
    </Button>
  );
  // The phase kind doubles as `stage`, so `Platform` can look after the focus when the button
  // gives way to a code.
  return (
    <Platform name="Android" advice={ADVICE[phase.kind]} action={button} stage={phase.kind}>
      {message?.tone === "notice" && <Notice role="status">{message.text}</Notice>}
      {message?.tone === "error" && <FailureLine>{message.text}</FailureLine>}
      {phase.kind === "approving" && (
        <PairingApproval pending={phase.pending} failure={phase.failure} />
      )}
      {phase.kind === "ready" && <PairingCode info={phase.info} hqName={hqName} />}
    </Platform>
  );
}

/**
 * Only displays the time left. The expiry itself is acted on by the timer in `awaitApproval`,
 * which goes back to `idle` with a notice. `failure` is that of the last check and does not end
 * the approval, so the code stays on screen beside it.
 */
function PairingApproval(props: { pending: PendingPairing; failure: string | undefined }) {
  const { approvalId, approvalExpiresAt } = props.pending;
  const now = useNow();
  const code = (
    <QrPicture
      text={approvalCode(approvalId)}
      alt="Approval QR code for your trusted device"
      failureText="Could not make the approval QR code."
    />
  );
  return (
    <BesideCode code={code} wordy>
      <h4 className="font-medium">Approve this pairing on a trusted device</h4>
      <p>
        Your account uses a trusted iPhone or iPad to approve new devices. On that device, open the
        orvanta app, go to Settings &gt; Approve a device, and scan this code.
      </p>
      <p className="text-ink-faint tabular-nums">
        This code expires in {formatCountdown(approvalExpiresAt - now)}.
      </p>
      <p className="text-ink-muted">After approval, the QR code for the Android app shows here.</p>
      <FailureLine>{props.failure}</FailureLine>
    </BesideCode>
  );
}

/**
 * The text of the picture holds the tokens from `info`, so whoever can read the picture has them
 * too. An undefined or empty `hqName` leaves out the name line.
 */
function PairingCode({ info, hqName }: { info: RelayPairingInfo; hqName: string | undefined }) {
  const code = (
    <QrPicture
      text={qrPayload(info)}
      size={280}
      alt="Pairing QR code for the orvanta mobile app"
      failureText="Failed to load pairing info"
    />
  );
  return (
    <BesideCode code={code} wordy>
      {hqName && <p className="font-medium">HQ: {hqName}</p>}
      <p className="text-ink-muted">
        This code connects your phone over the internet through your relay. The mobile token and a
        per-device relay credential are embedded in the QR code and are never displayed here.
      </p>
    </BesideCode>
  );
}
