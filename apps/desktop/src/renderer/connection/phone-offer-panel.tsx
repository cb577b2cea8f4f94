import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useStore } from "zustand";
import { PHONE_CODE_STOPPED_MESSAGE } from "../../shared/phones.ts";
import { useNow } from "../lib/use-now.ts";
import { Button } from "../ui/button.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { Notice } from "../ui/notice.tsx";
import { QrPicture } from "../ui/qr-picture.tsx";
import { formatCountdown } from "../words/durations.ts";
import { BesideCode, PHONE_CODE_SIZE, ScanSteps } from "./beside-code.tsx";
import { createPhoneOffering, type PhoneOfferView } from "./phone-offer.ts";

interface PhoneOfferPanelProps {
  /** The HQ can't add phones; the host shows something else in the panel's place. */
  readonly onUnavailable: () => void;
  readonly onPhoneAdded: () => void;
  /** The host's own buttons. */
  readonly children: ReactNode;
}

/** Adds the user's phone to the account as a trusted one. */
export function PhoneOfferPanel(props: PhoneOfferPanelProps) {
  const { onUnavailable, onPhoneAdded, children } = props;
  const [offering] = useState(createPhoneOffering);
  useEffect(() => offering.enter(), [offering]);
  const view = useStore(offering.view);
  const actions = useFocusAfterQuestion(view);

  const tellHost = useEffectEvent(({ kind }: PhoneOfferView) => {
    if (kind === "unavailable") onUnavailable();
    if (kind === "allowed" || kind === "trusted") onPhoneAdded();
  });
  useEffect(() => tellHost(view), [view]);

  const added = addedText(view);
  return (
    <div className="flex flex-col gap-4">
      {added ? (
        <Notice tone="good" role="status">
          {added}
        </Notice>
      ) : (
        <>
          <p className="text-pretty text-ink-muted">
            Your phone manages this account: it approves new HQs and new sign-ins. Scan this code
            with the orvanta app on your iPhone.
          </p>
          <BesideCode code={<Code view={view} />}>
            {STEPS}
            <Standing view={view} />
          </BesideCode>
        </>
      )}
      <div ref={actions} className="flex flex-wrap justify-end gap-2">
        {ENDINGS.has(view.kind) && (
          <Button look="primary" onClick={offering.showNewCode}>
            Show a new code
          </Button>
        )}
        {children}
      </div>
    </div>
  );
}

const ENDINGS: ReadonlySet<PhoneOfferView["kind"]> = new Set([
  "failed",
  "expired",
  "stopped",
  "denied",
]);

const STEPS = (
  <ScanSteps>
    <li>Open orvanta on your iPhone and sign in with the same account.</li>
    <li>
      Tap <strong className="font-semibold">Add this Mac</strong>, then scan this code.
    </li>
    <li>This Mac then asks you to allow your phone.</li>
  </ScanSteps>
);

function Code({ view }: { view: PhoneOfferView }) {
  if (view.kind === "offer") {
    return (
      <QrPicture
        text={view.offer.qrPayload}
        size={PHONE_CODE_SIZE}
        alt="QR code to add your phone"
        failureText="Could not make a code. Try again."
      />
    );
  }
  const missing = view.kind === "expired" ? "This code expired" : "No code";
  return (
    <p
      style={{ width: PHONE_CODE_SIZE, height: PHONE_CODE_SIZE }}
      className="flex shrink-0 items-center justify-center rounded-control border border-line-strong border-dashed text-ink-faint"
    >
      {view.kind === "starting" ? "Making a code…" : missing}
    </p>
  );
}

/** How things stand with the code. It is said beside the code, so that the code never moves. */
function Standing({ view }: { view: PhoneOfferView }) {
  switch (view.kind) {
    case "offer":
      if (!view.asking) return <TimeLeft expiresAt={view.offer.expiresAt} />;
      return (
        <Notice role="status">
          Your phone scanned this code. Answer the question on this Mac.
        </Notice>
      );
    case "expired":
      return (
        <Notice role="status">
          Codes work for 5 minutes. Show a new code when your phone is ready.
        </Notice>
      );
    case "stopped":
      return <Notice role="status">{PHONE_CODE_STOPPED_MESSAGE}</Notice>;
    case "denied":
      return (
        <Notice tone="warn" role="status">
          Not allowed. {phoneName(view.label)} was not added to your account.
        </Notice>
      );
    case "failed":
      return <FailureNotice>{view.message}</FailureNotice>;
    default:
      return null;
  }
}

function TimeLeft({ expiresAt }: { expiresAt: number }) {
  const now = useNow();
  return (
    <p className="text-ink-faint tabular-nums">
      This code works for {formatCountdown(expiresAt - now)}.
    </p>
  );
}

function addedText(view: PhoneOfferView): string | null {
  if (view.kind === "allowed") return `Allowed. ${phoneName(view.label)} now manages this account.`;
  if (view.kind !== "trusted") return null;
  const where = view.approvedOn ? ` (approved on ${view.approvedOn})` : "";
  return `${phoneName(view.label)} now manages this account${where}.`;
}

const phoneName = (label: string): string => label || "Your phone";

/** After the system's box the keyboard goes on at the first of the buttons. */
function useFocusAfterQuestion(view: PhoneOfferView) {
  const actions = useRef<HTMLDivElement>(null);
  const isAsking = view.kind === "offer" && view.asking;
  useEffect(() => {
    if (!isAsking) return;
    return () => actions.current?.querySelector("button")?.focus();
  }, [isAsking]);
  return actions;
}
