import { type FormEvent, type ReactNode, useState } from "react";
import type { ClaudeOAuthFlow, RuntimeProvider } from "../../shared/models.ts";
import { openWebAddress } from "../lib/web-address.ts";
import { OrvantaMark } from "../ui/brand-mark.tsx";
import { Button } from "../ui/button.tsx";
import { Card } from "../ui/card.tsx";
import { FailureLine } from "../ui/failure-line.tsx";
import { TextField } from "../ui/field.tsx";
import { FinishInBrowser } from "../ui/finish-in-browser.tsx";
import { LinkButton } from "../ui/link-button.tsx";
import { OrDivider } from "../ui/or-divider.tsx";
import { ScreenHeading } from "../ui/screen.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { type OAuthConfig, oauthConfig } from "./provider-catalog.ts";
import { type ProviderConnect, useProviderConnect } from "./use-provider-connect.ts";

interface ProviderConnectPanelProps {
  readonly provider: RuntimeProvider;
  /** The name under which the HQ keeps the key. */
  readonly keyName?: string;
  /** The key is one more, and must not take the place of a stored one. */
  readonly isNew?: boolean;
  /** Explains each way, for someone who connects a provider for the first time. */
  readonly guidance?: boolean;
  readonly titleAs?: "h1" | "h2" | "h3";
  readonly methods?: "all" | "key" | "oauth";
  /** What else the place asks for, under the title. */
  readonly extraFields?: ReactNode;
  readonly onConnected?: () => void;
  readonly onCancel?: () => void;
}

/** Connects one AI provider to the HQ, with a key or by signing in. */
export function ProviderConnectPanel({
  provider,
  keyName = "default",
  isNew = false,
  guidance = false,
  titleAs: Title = "h2",
  methods = "all",
  extraFields,
  onConnected,
  onCancel,
}: ProviderConnectPanelProps) {
  const connect = useProviderConnect(provider, keyName.trim(), isNew, onConnected);
  const { view } = connect;
  // A key that was typed is still there when a sign-in was begun and cancelled.
  const [typedKey, setTypedKey] = useState("");
  const config = oauthConfig(provider.id);

  const inBrowser = (text: ReactNode, controls: ReactNode) => (
    <div className="flex flex-col gap-4 roomy:gap-6">
      {guidance && (
        <div aria-hidden className="flex justify-center">
          <OrvantaMark size={56} />
        </div>
      )}
      <FinishInBrowser titleAs={Title} text={text}>
        {controls}
        <Button
          look="quiet"
          size="large"
          disabled={connect.busy !== null}
          onClick={connect.backToChoice}
        >
          Cancel
        </Button>
      </FinishInBrowser>
    </div>
  );

  switch (view.name) {
    case "choose": {
      const signIn = methods !== "key" && config;
      const takesKey = methods !== "oauth" || !config;
      const wayAs = Title === "h1" ? "h2" : "h3";
      const name = keyName.trim();
      // A dialog would begin at the button that closes it, and a pasted key would go nowhere.
      const autoFocus = !guidance && name !== "";
      const props = { provider, keyName: name, connect, guidance, wayAs, autoFocus } as const;
      return (
        <div className="flex flex-col gap-3 roomy:gap-4">
          {guidance ? (
            <ScreenHeading title={`Connect to ${provider.label}`} titleAs={Title}>
              Select one way. You can change it later in Settings &gt; AI providers.
            </ScreenHeading>
          ) : (
            <Title className="font-semibold text-title">Connect to {provider.label}</Title>
          )}
          {/* A save is about the name and the key as they stood when it began. */}
          <fieldset disabled={connect.busy !== null} className="contents">
            {extraFields}
          </fieldset>
          <FailureLine>{connect.failure?.of === "name" ? connect.failure.text : null}</FailureLine>
          {signIn && <SignInCard {...props} config={signIn} isKeyTyped={typedKey.trim() !== ""} />}
          {signIn && takesKey && <OrDivider />}
          {takesKey && <KeyCard {...props} typed={typedKey} onType={setTypedKey} />}
          {onCancel && (
            <Button className="self-end" disabled={connect.busy === "key"} onClick={onCancel}>
              Cancel
            </Button>
          )}
        </div>
      );
    }
    case "claude":
      return inBrowser(
        "We opened your browser. Sign in to Claude there. Claude shows you a code. Paste the code below.",
        <PasteCode signIn={view.signIn} connect={connect} />,
      );
    case "browser":
      return inBrowser(
        `We opened your browser. Sign in to ${config?.service} there. This screen moves on by itself. We wait 2 minutes.`,
        <Spinner className="mx-auto my-2.5 size-5 text-accent" />,
      );
    case "browser-timeout":
      return inBrowser(
        <span role="alert" className="text-bad">
          The sign-in did not finish in 2 minutes. Try again, or use an API key.
        </span>,
        <Button look="primary" size="large" onClick={connect.startSignIn}>
          Try again
        </Button>,
      );
  }
}

interface WayProps {
  readonly provider: RuntimeProvider;
  readonly keyName: string;
  readonly connect: ProviderConnect;
  readonly guidance: boolean;
  readonly wayAs: "h2" | "h3";
  readonly autoFocus: boolean;
}

/** Its button is the main one until the user types a key. */
function SignInCard({
  config,
  keyName,
  connect,
  guidance,
  wayAs,
  autoFocus,
  isKeyTyped,
}: WayProps & { config: OAuthConfig; isKeyTyped: boolean }) {
  const { busy, failure } = connect;
  return (
    <Card className="flex flex-col gap-3">
      <WayTitle as={wayAs} title={config.cardTitle}>
        {guidance && config.guidance}
      </WayTitle>
      <Button
        autoFocus={autoFocus}
        look={isKeyTyped ? "secondary" : "primary"}
        size="large"
        disabled={!keyName || busy !== null}
        busy={busy === "sign-in"}
        onClick={connect.startSignIn}
      >
        {config.button}
      </Button>
      <FailureLine>{failure?.of === "sign-in" ? failure.text : null}</FailureLine>
    </Card>
  );
}

interface KeyCardProps extends WayProps {
  readonly typed: string;
  readonly onType: (text: string) => void;
}

function KeyCard({
  provider: { label, ui },
  keyName,
  connect,
  guidance,
  wayAs,
  autoFocus,
  typed,
  onType,
}: KeyCardProps) {
  const { busy, failure } = connect;
  const key = typed.trim();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (key && keyName) connect.saveKey(key);
  };
  return (
    <Card>
      <form onSubmit={submit} className="flex flex-col gap-3">
        <WayTitle as={wayAs} title="Use an API key">
          {guidance && `You pay ${label} for what you use. The key stays on this Mac.`}
        </WayTitle>
        <TextField
          label="API key"
          labelHidden
          autoFocus={autoFocus}
          type="password"
          autoComplete="off"
          placeholder="Paste your key here"
          value={typed}
          hint={ui?.keyPlaceholder && `It looks like ${ui.keyPlaceholder}`}
          error={failure?.of === "key" ? failure.text : null}
          readOnly={busy === "key"}
          onChange={(event) => onType(event.target.value)}
        />
        <div className="flex items-center justify-between gap-4">
          <Button
            type="submit"
            look="primary"
            size="large"
            className="flex-1"
            disabled={!key || !keyName || busy !== null}
            busy={busy === "key"}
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

function PasteCode({ signIn, connect }: { signIn: ClaudeOAuthFlow; connect: ProviderConnect }) {
  const [typed, setTyped] = useState("");
  const code = typed.trim();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (code) connect.connectClaude(signIn, code);
  };
  return (
    <form className="flex flex-col gap-2" onSubmit={submit}>
      <TextField
        label="Code from Claude"
        labelHidden
        autoFocus
        autoComplete="off"
        spellCheck={false}
        placeholder="Paste the code here"
        value={typed}
        error={connect.failure?.text}
        readOnly={connect.busy !== null}
        onChange={(event) => setTyped(event.target.value)}
      />
      <Button
        type="submit"
        look="primary"
        size="large"
        disabled={!code}
        busy={connect.busy !== null}
      >
        Connect
      </Button>
      <Button size="large" onClick={() => openWebAddress(signIn.authorizeUrl)}>
        Open the browser again
      </Button>
    </form>
  );
}

function WayTitle({
  as: Heading,
  title,
  children,
}: {
  as: WayProps["wayAs"];
  title: string;
  children: ReactNode;
}) {
  return (
    <div className="flex flex-col gap-1">
      <Heading className="font-semibold text-body">{title}</Heading>
      {children && <p className="text-ink-muted">{children}</p>}
    </div>
  );
}
