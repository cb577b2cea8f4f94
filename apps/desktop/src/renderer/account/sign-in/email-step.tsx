import { type FormEvent, useRef } from "react";
import { isMac } from "../../hands/is-mac.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useNow } from "../../lib/use-now.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { Chevron } from "../../ui/chevron.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextField } from "../../ui/field.tsx";
import { OrDivider } from "../../ui/or-divider.tsx";
import { ScreenHeading } from "../../ui/screen.tsx";
import { formatCountdown } from "../../words/durations.ts";
import { ACCOUNT_AWAY, useIsAccountAway } from "../account-recovery.ts";
import type { AccountSignIn } from "./use-account-flow.ts";

/** macOS leads links to installed applications only, and from the sources a page is no package's. */
const browserCanReturn = !isMac || !/^(file|https?):$/.test(location.protocol);

interface EmailStepProps {
  readonly flow: AccountSignIn;
  readonly title: string;
  readonly address: string;
  readonly onAddress: (address: string) => void;
}

export function EmailStep({ flow, title, address, onAddress }: EmailStepProps) {
  const { busy, error, provider, ssoBlockedUntil } = flow;
  const isBlank = address.trim() === "";
  const browserClosed = busy || ssoBlockedUntil !== null || !browserCanReturn;

  const field = useRef<HTMLInputElement>(null);
  useFocusAfter(busy, field);
  // A user who was signed in before needs no new sign-in then.
  const isAway = useIsAccountAway();

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isBlank && !busy) flow.startEmail(address);
  };

  return (
    <>
      <ScreenHeading title={title}>{isAway && ACCOUNT_AWAY}</ScreenHeading>
      <form onSubmit={submit} className="flex flex-col gap-4">
        <TextField
          label="Email address"
          type="email"
          autoComplete="email"
          ref={field}
          autoFocus
          disabled={busy}
          value={address}
          error={provider ? null : error}
          onChange={(event) => onAddress(event.target.value)}
        />
        {/* Nothing is wrong with the address when it was the browser that failed. */}
        {provider && <FailureLine>{error}</FailureLine>}
        <Button type="submit" look="primary" size="large" disabled={isBlank} busy={busy}>
          Continue
        </Button>
      </form>
      <OrDivider />
      <div className="flex flex-col gap-2">
        <Button size="large" disabled={browserClosed} onClick={() => flow.startSso("google")}>
          Continue with Google
        </Button>
        <Button size="large" disabled={browserClosed} onClick={() => flow.startSso("apple")}>
          Continue with Apple
        </Button>
        {ssoBlockedUntil !== null && <BrowserClosed until={ssoBlockedUntil} />}
        {!browserCanReturn && (
          <p className="text-center text-ink-muted text-small">
            On a Mac, signing in with Google or Apple needs the installed orvanta. You can continue
            with your email.
          </p>
        )}
      </div>
      <WhyAnAccount />
    </>
  );
}

function BrowserClosed({ until }: { until: number }) {
  const now = useNow();
  return (
    <p className="text-center text-ink-muted text-small">
      <span aria-hidden="true">
        Google and Apple are available again in {formatCountdown(until - now)}. You can continue
        with your email now.
      </span>
      <span className="sr-only">Google and Apple are available again in a few minutes.</span>
    </p>
  );
}

function WhyAnAccount() {
  return (
    <details
      onToggle={({ currentTarget }) => bringIntoView(currentTarget)}
      className="scroll-mb-4 text-center text-small"
    >
      <summary className="mx-auto flex w-fit cursor-default items-center gap-1 rounded-small px-1 text-ink-faint transition-colors hover:text-ink">
        <Chevron />
        Why an account?
      </summary>
      <p className="mt-2 text-balance text-ink-muted">
        It links your phone to your Mac. It does not hold your work: your conversations, files and
        keys stay on this Mac.
      </p>
    </details>
  );
}
