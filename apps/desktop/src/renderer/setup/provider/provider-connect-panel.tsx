/*
 * Draws the ways to connect one AI provider and the screens that follow once a sign-in has
 * started. useProviderConnect owns the view, the running work and the error, while the components
 * here read them and call its methods. A key is saved from the first view without leaving it; a
 * sign-in leads on to a form for Claude's code or to a text that waits for the browser. Cancel on
 * those screens goes back through backToChoice, and success is told through onConnected. The typed
 * key and code live only in the forms that take them.
 */
import { type FormEvent, type ReactNode, useState } from "react";
import type { ClaudeSignIn, RuntimeProvider } from "../../../shared/models.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { TextField } from "../../ui/field.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { OrDivider } from "../../ui/or-divider.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { oauthConfig } from "./provider-catalog.ts";
import { type ProviderConnect, useProviderConnect } from "./use-provider-connect.ts";

interface ProviderConnectPanelProps {
  readonly provider: RuntimeProvider;
  /** The name under which the HQ keeps the key. */
  readonly keyName?: string;
  /** Explains each way, for someone who connects a provider for the first time. */
  readonly guidance?: boolean;
  readonly titleAs?: "h1" | "h2" | "h3";
  /**
   * "key" hides the sign-in. "oauth" hides the key, but only for a provider that has a sign-in.
   */
  readonly methods?: "all" | "key" | "oauth";
  /** What else the place asks for, under the title. */
  readonly extraFields?: ReactNode;
  readonly onConnected?: () => void;
  readonly onCancel?: () => void;
}

/** Connects one AI provider to the HQ, with a key or by signing in. */
export function ProviderConnectPanel(props: ProviderConnectPanelProps) {
  // The tag name is renamed with a capital because JSX would read a lowercase name as a literal
  // HTML tag.
  const { provider, guidance = false, titleAs: Heading = "h2", onConnected } = props;
  // Only an absent name becomes "default". A name of mere spaces is trimmed to an empty one, which
  // disables the buttons that need it.
  const keyName = (props.keyName ?? "default").trim();
  // The hook sits above the views, so a running sign-in and its error outlive the change from one
  // view to the next.
  const connect = useProviderConnect(provider, keyName, onConnected);
  const { view } = connect;

  const title = (text: string) => (
    <Heading className={guidance ? "font-semibold text-heading" : "font-semibold text-title"}>
      {text}
    </Heading>
  );
  if (view.name === "choose") {
    // keyName comes after the spread so that the trimmed name replaces the one in props. The hook
    // and the buttons then judge the same text.
    return (
      <Choice {...props} keyName={keyName} connect={connect}>
        {title(`Connect to ${provider.label}`)}
      </Choice>
    );
  }
  // What remains is "claude", "browser" or "browser-timeout". The last two share one component, so
  // a timeout changes the text and buttons in place.
  return (
    <div className="flex flex-col gap-4">
      {title("Finish in your browser")}
      {view.name === "claude" ? (
        <PasteCode signIn={view.signIn} connect={connect} />
      ) : (
        <WaitForBrowser
          service={oauthConfig(provider.id)?.service ?? provider.label}
          timedOut={view.name === "browser-timeout"}
          connect={connect}
        />
      )}
    </div>
  );
}

interface ChoiceProps extends ProviderConnectPanelProps {
  /**
   * Required here, unlike in the panel's own props, since the default has been filled in by then.
   */
  readonly keyName: string;
  readonly connect: ProviderConnect;
  readonly children: ReactNode;
}

/**
 * Offers the sign-in, the key or both, with one shared place for the error below them. While
 * either way runs, the buttons of both are disabled, so the two can't be started together from
 * here.
 */
function Choice({ provider, keyName, connect, guidance, methods = "all", ...props }: ChoiceProps) {
  const { busy, error } = connect;
  const config = oauthConfig(provider.id);
  const signIn = methods === "key" ? undefined : config;
  // At least one way is left in each case. With "oauth" and a provider that has no sign-in, signIn
  // is undefined but this is true, so the key card shows instead of an empty panel.
  const takesKey = methods !== "oauth" || !config;
  return (
    <div className="flex flex-col gap-4">
      <div className="flex flex-col gap-1">
        {props.children}
        {guidance && (
          <p className="text-body text-ink-muted">
            Select one way. You can change it later in Settings &gt; AI providers.
          </p>
        )}
      </div>
      {props.extraFields}
      {signIn && (
        <Card className="flex flex-col gap-3">
          <Way title={signIn.cardTitle}>{guidance && signIn.guidance}</Way>
          <Button
            look="primary"
            size="large"
            disabled={!keyName || busy !== null}
            busy={busy === "sign-in"}
            onClick={connect.startSignIn}
          >
            {signIn.button}
          </Button>
        </Card>
      )}
      {signIn && takesKey && <OrDivider />}
      {takesKey && (
        <KeyCard provider={provider} keyName={keyName} connect={connect} guidance={guidance} />
      )}
      {error && <Failure>{error}</Failure>}
      {props.onCancel && (
        <Button look="quiet" className="self-start" onClick={props.onCancel}>
          Cancel
        </Button>
      )}
    </div>
  );
}

/**
 * Takes the key and hands it to saveKey. The typed text stays in this component, and a refused key
 * doesn't change the view, so the user can correct it without pasting it again.
 */
function KeyCard({
  provider: { label, ui },
  keyName,
  connect,
  guidance,
}: Pick<ChoiceProps, "provider" | "keyName" | "connect" | "guidance">) {
  const [typed, setTyped] = useState("");
  // Spaces and line breaks that came along with a paste are cut off. Text of spaces alone counts
  // as no key and leaves the button disabled.
  const key = typed.trim();
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (key && keyName) connect.saveKey(key);
  };
  return (
    <Card>
      <form onSubmit={submit} className="flex flex-col gap-3">
        <Way title="Use an API key">
          {guidance && `You pay ${label} for what you use. The key stays on this Mac.`}
        </Way>
        <TextField
          label="API key"
          labelHidden
          type="password"
          autoComplete="off"
          placeholder="Paste your key here"
          value={typed}
          hint={ui?.keyPlaceholder && `It looks like ${ui.keyPlaceholder}`}
          onChange={(event) => setTyped(event.target.value)}
        />
        <div className="flex items-center justify-between gap-4">
          <Button
            type="submit"
            disabled={!key || !keyName || connect.busy !== null}
            busy={connect.busy === "key"}
          >
            Save the key
          </Button>
          {ui?.keyConsoleUrl && (
            <LinkButton onClick={() => openWebAddress(ui.keyConsoleUrl)}>
              Where do I get a key?
            </LinkButton>
          )}
        </div>
      </form>
    </Card>
  );
}

/**
 * Takes the code that Claude shows after the sign-in. The signIn value goes back to connectClaude
 * with the code, because its state and verifier belong to the sign-in that was opened. A failure
 * appears at the field and the form stays, so another code can be tried.
 */
function PasteCode({ signIn, connect }: { signIn: ClaudeSignIn; connect: ProviderConnect }) {
  const [typed, setTyped] = useState("");
  const { busy, error } = connect;
  // The code is passed in and not read from typed: right after a paste, typed still holds the text
  // from before it.
  const submit = (code: string) => {
    if (code.trim()) connect.connectClaude(signIn, code.trim());
  };
  return (
    <form
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        submit(typed);
      }}
    >
      <p className="text-body text-ink-muted">
        We opened your browser. Sign in to Claude there. Claude shows you a code. Paste the code
        below.
      </p>
      <TextField
        label="Code from Claude"
        labelHidden
        autoFocus
        autoComplete="off"
        spellCheck={false}
        placeholder="Paste the code here"
        value={typed}
        error={error}
        onChange={(event) => setTyped(event.target.value)}
        onPaste={(event) => {
          // Stops the browser from inserting the text as well. The pasted code replaces the whole
          // field, even when something was typed there.
          event.preventDefault();
          const pasted = event.clipboardData.getData("text");
          setTyped(pasted);
          // A paste is sent at once, without a press on "Connect". The button serves typed codes
          // and another try.
          submit(pasted);
        }}
      />
      <div className="flex gap-2">
        <Button type="submit" look="primary" disabled={!typed.trim()} busy={busy !== null}>
          Connect
        </Button>
        <Button onClick={() => openWebAddress(signIn.authorizeUrl)}>Open the browser again</Button>
        <Button look="quiet" onClick={connect.backToChoice}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

/**
 * Nothing here watches the browser: the hook moves the view on when the sign-in ends or its time
 * is up. After a timeout, "Try again" starts a new sign-in and Cancel steps back to the quiet
 * look.
 */
function WaitForBrowser({
  service,
  timedOut,
  connect,
}: {
  service: string;
  /**
   * The 2 minutes in the texts below are written by hand and match SIGN_IN_WAIT_MS in the hook.
   * Change them together.
   */
  timedOut: boolean;
  connect: ProviderConnect;
}) {
  return (
    <>
      {timedOut ? (
        <Failure>The sign-in did not finish in 2 minutes. Try again, or use an API key.</Failure>
      ) : (
        <p role="status" className="flex gap-3 text-body text-ink-muted">
          <Spinner className="mt-1.5" />
          We opened your browser. Sign in to {service} there. This screen moves on by itself. We
          wait 2 minutes.
        </p>
      )}
      <div className="flex gap-2">
        {timedOut && (
          <Button look="primary" onClick={connect.startSignIn}>
            Try again
          </Button>
        )}
        <Button look={timedOut ? "quiet" : "secondary"} onClick={connect.backToChoice}>
          Cancel
        </Button>
      </div>
    </>
  );
}

/**
 * The paragraph is left out for empty children. Callers use this by passing guidance && text,
 * which is false or undefined when no guidance is wanted.
 */
const Way = ({ title, children }: { title: string; children: ReactNode }) => (
  <div className="flex flex-col gap-1">
    <h3 className="font-semibold text-body">{title}</h3>
    {children && <p className="text-ink-muted">{children}</p>}
  </div>
);

const Failure = ({ children }: { children: ReactNode }) => (
  <p role="alert" className="break-words text-bad">
    {children}
  </p>
);
