import { Check } from "lucide-react";
import { type ReactNode, useCallback, useEffect } from "react";
import type { SetupFacts } from "../../shared/setup.ts";
import { useRead } from "../asking/use-read.ts";
import { api } from "../lib/api.ts";
import { track } from "../lib/usage.ts";
import { Button } from "../ui/button.tsx";
import { rowsClass } from "../ui/card.tsx";
import { cx } from "../ui/cx.ts";
import { LinkButton } from "../ui/link-button.tsx";
import { HqAtNight } from "../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading, Waiting } from "../ui/screen.tsx";
import { EMPTY_FACTS } from "./setup-steps.ts";
import { readFacts } from "./skipped-steps.ts";
import { FooterActions } from "./wizard-shell.tsx";

interface DoneStepProps {
  /** What the wizard knew, in case nothing newer can be read. */
  readonly facts: SetupFacts | null;
  readonly afterHq: boolean;
  readonly providerConnected: boolean;
  readonly onFinish: (path: string) => void;
}

/** The closing page: what is set up, what is still missing, and the way into the application. */
export function DoneStep({ facts, afterHq, providerConnected, onFinish }: DoneStepProps) {
  const read = useCallback(
    () => readFacts(afterHq ? { afterHq } : undefined).catch(() => facts ?? EMPTY_FACTS),
    [afterHq, facts],
  );
  const { value: fresh } = useRead(read);

  useEffect(() => {
    track("setup_step", { step: "done", result: "ok" });
    // The set-up doesn't come again after this page, even if steps were skipped.
    api.setupCompleteLater().catch((error) => console.warn("setupCompleteLater failed", error));
  }, []);

  if (!fresh) return <Waiting>Checking your account…</Waiting>;
  const hasCredential = fresh.hasCredential || providerConnected;
  return (
    <Screen>
      <HqAtNight scale={4} />
      <ScreenHeading title="You are all set" />
      <ul className={cx(rowsClass, "px-4 text-body")}>
        <Row label="Account" />
        <Row label="HQ" />
        <Row label="iPhone" ok={fresh.phonePaired}>
          Not added · <LinkButton onClick={() => onFinish("/settings/devices")}>Add now</LinkButton>
        </Row>
        <Row label="AI provider" ok={hasCredential}>
          Not connected ·{" "}
          <LinkButton onClick={() => onFinish("/settings/ai-providers")}>Connect</LinkButton>
        </Row>
      </ul>
      <div className="flex flex-col gap-2 text-pretty text-center text-ink-muted">
        <p>
          orvanta HQ keeps running when you close this window.{" "}
          {fresh.hasTray
            ? "Find it in the menu bar. Quitting orvanta there stops it."
            : "To stop it, quit orvanta and choose “Quit and stop HQ…”."}
        </p>
        {!hasCredential && (
          <p>
            Your crewlet cannot answer until you connect an AI provider and add an agent. You can do
            this now or later.
          </p>
        )}
      </div>
      <Button
        autoFocus
        look="primary"
        size="large"
        onClick={() => onFinish(hasCredential ? "/deploy" : "/")}
      >
        {hasCredential ? "Add your first agent" : "Open orvanta"}
      </Button>
      <FooterActions>
        <Button onClick={() => onFinish("/settings")}>Open Settings</Button>
      </FooterActions>
    </Screen>
  );
}

function Row({
  label,
  ok = true,
  children,
}: {
  label: string;
  ok?: boolean;
  children?: ReactNode;
}) {
  return (
    <li className="flex items-center justify-between gap-4 py-2">
      {label}
      {ok ? (
        <Check role="img" aria-label="Done" className="size-4 text-good" />
      ) : (
        <span className="text-ink-muted text-ui">{children}</span>
      )}
    </li>
  );
}
