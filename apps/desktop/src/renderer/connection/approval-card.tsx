import { useId } from "react";
import { approvalCode } from "../../shared/phones.ts";
import type { HqApproval } from "../../shared/setup.ts";
import { useNow } from "../lib/use-now.ts";
import { bringIntoView } from "../ui/bring-into-view.ts";
import { Card } from "../ui/card.tsx";
import { QrPicture } from "../ui/qr-picture.tsx";
import { formatCountdown } from "../words/durations.ts";

/** A trusted phone scans the code here and lets the new HQ in. */
export function HqApprovalCard({ approval }: { approval: HqApproval }) {
  const { approvalId, approvalExpiresAt, fingerprint } = approval;
  const titleId = useId();
  const now = useNow();
  return (
    <Card
      ref={bringIntoView}
      className="flex flex-wrap justify-center gap-6 p-5"
      labelledBy={titleId}
    >
      <QrPicture
        text={approvalCode(approvalId)}
        alt="Approval QR code for your trusted phone"
        failureText="Could not make the approval QR code. Try again."
      />
      <div className="flex min-w-0 grow basis-56 flex-col gap-2">
        <h2 id={titleId} className="font-semibold text-title">
          Approve this HQ on your phone
        </h2>
        <p className="text-ink-muted">
          Your account has a trusted phone, so a new HQ needs its approval. Setup goes on by itself
          after you approve.
        </p>
        <p>
          On your iPhone or iPad, open orvanta, go to Settings &gt; Approve a device, and scan this
          code.
        </p>
        {fingerprint && (
          <p>
            Check that your phone shows the same HQ key:{" "}
            <span
              role="img"
              aria-label={`HQ key ${[...fingerprint].join(" ")}`}
              className="whitespace-nowrap font-mono"
            >
              {groupFingerprint(fingerprint)}
            </span>
          </p>
        )}
        <p className="text-ink-faint text-small">
          This code expires in {formatCountdown(approvalExpiresAt - now)}.
        </p>
      </div>
    </Card>
  );
}

const groupFingerprint = (fingerprint: string): string =>
  fingerprint.toUpperCase().replace(/.{4}(?=.)/g, "$& ");
