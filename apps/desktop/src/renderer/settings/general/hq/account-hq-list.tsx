import { useState } from "react";
import type { AccountHqSummary } from "../../../../shared/account.ts";
import { ACCOUNT_AWAY, useIsAccountAway } from "../../../account/account-recovery.ts";
import { useAccountAuth } from "../../../account/use-account-auth.ts";
import { useRead } from "../../../asking/use-read.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { removeUnlessGone } from "../../../hq-state/settle.ts";
import { api } from "../../../lib/api.ts";
import { Button } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { ReadFailure, Reading } from "../../../ui/read-state.tsx";
import { SectionHeading } from "../../../ui/section-heading.tsx";
import { CardPart } from "../../card-parts.tsx";

const TITLE = "Other HQs on your account";

async function readOtherHqs(): Promise<AccountHqSummary[]> {
  const hqs = (await api.hqAccountGateways({ strict: true })) ?? [];
  return hqs.filter(({ thisMac, status }) => !thisMac && status === "active");
}

export function AccountHqList() {
  const { isLoaded, isSignedIn } = useAccountAuth();
  const isAway = useIsAccountAway();
  return (
    <CardPart label={TITLE}>
      <div className="flex flex-col gap-0.5">
        <SectionHeading as="h4">{TITLE}</SectionHeading>
        <p className="text-ink-muted">
          Remove an old HQ to revoke its remote access through your account. Local files are kept.
        </p>
      </div>
      {isSignedIn && <OtherHqs />}
      {!isLoaded && <Reading>Checking your account…</Reading>}
      {isLoaded && !isSignedIn && (
        <p className="text-ink-faint">
          {isAway ? ACCOUNT_AWAY : "Sign in to manage your account HQs."}
        </p>
      )}
    </CardPart>
  );
}

function OtherHqs() {
  const { value: hqs, failure, failureKind, reload } = useRead(readOtherHqs);
  const [note, setNote] = useState<string | null>(null);

  const remove = async (gatewayId: string) => {
    setNote(null);
    const isRemoved = await removeUnlessGone(
      () => api.hqRemoveFromAccount(gatewayId),
      async () => (await readOtherHqs()).every((hq) => hq.gatewayId !== gatewayId),
    );
    // False where the user said no to the main process's question.
    if (!isRemoved) return;
    setNote("HQ removed from your account.");
    await reload();
  };

  return (
    <>
      {failure === null ? (
        <HqRows hqs={hqs} onRemove={remove} />
      ) : (
        <ReadFailure retryLabel="Retry HQ list" onRetry={reload}>
          {/* The account's service is silent: it takes nobody for signed in. */}
          {failureKind === "signedOut" ? "Could not load your account HQs. Try again." : failure}
        </ReadFailure>
      )}
      {/* Above the list it would push the next HQ away from the pointer. */}
      <p role="status" className="text-good empty:sr-only">
        {note}
      </p>
    </>
  );
}

interface HqRowsProps {
  hqs: readonly AccountHqSummary[] | undefined;
  onRemove: (gatewayId: string) => Promise<void>;
}

function HqRows({ hqs, onRemove }: HqRowsProps) {
  if (!hqs) return <Reading>Loading your account HQs…</Reading>;
  if (hqs.length === 0) return <p className="text-ink-faint">No other HQs on your account.</p>;
  return (
    <ul className="flex flex-col gap-3">
      {hqs.map((hq) => (
        <OtherHq key={hq.gatewayId} hq={hq} onRemove={() => onRemove(hq.gatewayId)} />
      ))}
    </ul>
  );
}

function OtherHq({ hq, onRemove }: { hq: AccountHqSummary; onRemove: () => Promise<void> }) {
  const { busy, failure, run } = useWrite(["The HQ", "removed from your account"]);
  const idleLabel = failure === null ? "Remove from account" : "Try again";
  return (
    <li className="flex flex-col gap-1">
      <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <div className="wrap-anywhere min-w-0 grow basis-40">
          <div className="font-medium">{hq.displayName?.trim() || "Unnamed HQ"}</div>
          <p className="font-mono text-ink-faint text-small">{hq.gatewayId}</p>
        </div>
        <Button size="small" busy={busy} onClick={() => run(onRemove)}>
          {busy ? "Removing…" : idleLabel}
        </Button>
      </div>
      <FailureLine>{failure}</FailureLine>
    </li>
  );
}
