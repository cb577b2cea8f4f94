import { useEffect, useRef, useState } from "react";
import { PRODUCT_ADDRESSES } from "../../../shared/product-addresses.ts";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FinishInBrowser } from "../../ui/finish-in-browser.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { ScreenHeading } from "../../ui/screen.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { AccountFrame } from "./account-frame.tsx";
import { CodeInput } from "./code-input.tsx";
import { EmailStep } from "./email-step.tsx";
import { Address, PasswordScreen } from "./password-screen.tsx";
import { type AccountSignIn, useAccountFlow } from "./use-account-flow.ts";

interface AccountGateProps {
  /** Called once; `fresh` is false for a session that was there at the launch. */
  readonly onSignedIn: (fresh: boolean) => void;
  readonly title?: string;
}

/** The one way in: every place that asks for the account shows this. */
export function AccountGate(props: AccountGateProps) {
  return (
    <AccountFrame>
      {api.accountKey ? <AccountScreens {...props} /> : <NoAccountService />}
    </AccountFrame>
  );
}

function AccountScreens({ onSignedIn, title = "Welcome to orvanta" }: AccountGateProps) {
  const flow = useAccountFlow();
  const { step, fresh } = flow;
  const [address, setAddress] = useState(flow.email);
  const reported = useRef(false);

  useEffect(() => {
    if (step !== "done" || reported.current) return;
    reported.current = true;
    onSignedIn(fresh);
  }, [step, fresh, onSignedIn]);

  switch (step) {
    case "checking":
      return <Spinner className="mx-auto size-5" />;
    case "done":
      return null;
    case "email":
      return <EmailStep flow={flow} title={title} address={address} onAddress={setAddress} />;
    case "code":
      return <CodeStep flow={flow} />;
    case "password":
      return <PasswordScreen flow={flow} />;
    case "browser":
      return <BrowserStep flow={flow} />;
    case "error":
      return <ErrorStep flow={flow} />;
  }
}

function CodeStep({ flow }: { flow: AccountSignIn }) {
  const { busy, email, error, notice } = flow;
  const [tries, setTries] = useState(0);
  const verify = async (code: string) => {
    await flow.verifyCode(code);
    setTries((count) => count + 1);
  };
  return (
    <>
      <ScreenHeading title="Check your email">
        We sent a 6-digit code to <Address>{email}</Address> Type it here.
      </ScreenHeading>
      <CodeInput key={tries} disabled={busy} onComplete={verify} />
      <div className="flex min-h-4.5 justify-center text-center text-small">
        {busy && <Spinner />}
        <FailureLine>{error}</FailureLine>
        {notice && !error && (
          <p role="status" className="text-ink-muted">
            {notice}
          </p>
        )}
      </div>
      <div className="flex justify-center gap-6">
        <LinkButton disabled={busy} onClick={flow.resend}>
          Send the code again
        </LinkButton>
        <LinkButton disabled={busy} onClick={flow.backToEmail}>
          Use a different email
        </LinkButton>
      </div>
    </>
  );
}

function BrowserStep({ flow }: { flow: AccountSignIn }) {
  const provider = flow.provider ?? "google";
  return (
    <FinishInBrowser
      text={
        flow.ssoStillOpen
          ? "A browser sign-in is still open. Finish it, or wait up to 3 minutes and try again."
          : `We opened your browser for ${provider === "apple" ? "Apple" : "Google"} sign-in. Finish there, then come back to this window.`
      }
    >
      <Button size="large" disabled={flow.busy} onClick={() => flow.startSso(provider)}>
        Open the browser again
      </Button>
      <Button look="quiet" size="large" disabled={flow.busy} onClick={flow.backToEmail}>
        Cancel
      </Button>
    </FinishInBrowser>
  );
}

function ErrorStep({ flow }: { flow: AccountSignIn }) {
  return (
    <>
      <ScreenHeading title="Sign-in did not finish">{flow.error}</ScreenHeading>
      <p className="text-center text-ink-faint text-small">
        If this keeps happening, write to {PRODUCT_ADDRESSES.support}.
      </p>
      <Button look="primary" size="large" disabled={flow.busy} onClick={flow.retry}>
        Try again
      </Button>
    </>
  );
}

/** Only a run from the sources can come without one. */
function NoAccountService() {
  return (
    <ScreenHeading title="There is no account service">
      Start orvanta with <code>npm start</code>, or name a service in{" "}
      <code>ZELK_CLERK_FRONTEND_API</code>.
    </ScreenHeading>
  );
}
