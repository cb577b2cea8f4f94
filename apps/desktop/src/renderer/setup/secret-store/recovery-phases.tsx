/*
 * Holds the screens and parts for getting back into a locked secure storage: why a sign-in is
 * needed, what to do when the account doesn't fit, and what to offer after a failure. The phases
 * get their texts and sign-in handler from the caller and don't decide which of them is shown.
 * Each builds on the same Actions block, with one main button and quieter ones below. Work that a
 * phase starts itself, such as setting up a new HQ or showing the log, runs through useWrite,
 * which supplies the failure to display.
 */
import type { ReactNode } from "react";
import type { StoreLockReason } from "../../../shared/setup.ts";
import { AccountFrame } from "../../account/sign-in/account-frame.tsx";
import { useWrite } from "../../asking/use-write.ts";
import { QuitButton } from "../../connection/waiting.tsx";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { ScreenHeading } from "../../ui/screen.tsx";
import { Alert } from "../alert.tsx";

/**
 * The Record type demands a text for each lock reason, so a new reason doesn't compile until it is
 * explained here.
 */
const CAUSE: Record<StoreLockReason, string> = {
  damaged: "orvanta cannot read its secure storage on this Mac. The file is damaged.",
  key_missing:
    "orvanta cannot find the key to its secure storage on this Mac. This can occur after you install orvanta again or move it to a new Mac.",
  store_missing: "orvanta cannot find its secure storage on this Mac.",
  setup_incomplete:
    "This version of orvanta keeps its keys in secure storage on this Mac, not in the keychain. Sign in one time to set it up.",
};
const KEPT = "Your agents, chats and AI provider keys stay on this Mac.";
const NEXT = "orvanta makes new security keys for this Mac and starts your HQ again.";
const NOTHING_CHANGED = "Nothing changed on this Mac.";

export function Frame({ title, children }: { title: string; children: ReactNode }) {
  return (
    <AccountFrame>
      <ScreenHeading title={title} />
      {children}
    </AccountFrame>
  );
}

/**
 * The sign-in needs the old session to end first. signingOut is true during that time and holds
 * back the buttons that would start it again.
 */
interface SignInAgain {
  readonly signingOut: boolean;
  readonly onSignIn: () => void;
}

interface ExplainPhaseProps extends SignInAgain {
  readonly title: string;
  readonly action: string;
  readonly reason: StoreLockReason;
  readonly error: string | undefined;
}

export function ExplainPhase(props: ExplainPhaseProps) {
  return (
    <Frame title={props.title}>
      <Paragraphs>
        <p>{CAUSE[props.reason]}</p>
        <p className="text-ink-muted">
          {KEPT} {NEXT}
        </p>
      </Paragraphs>
      <Alert>{props.error}</Alert>
      <Actions primary={props.action} busy={props.signingOut} onPrimary={props.onSignIn} />
    </Frame>
  );
}

/**
 * Offers two ways on: a new HQ, or another account for the one that is here. They exclude each
 * other, so the second button is disabled while a new HQ is being set up or the old session is
 * ending. If the setup fails, its error appears above the buttons and both ways can be used again.
 */
export function OtherAccountPhase(props: SignInAgain & { readonly message: string }) {
  const newHq = useWrite(["A new HQ", "set up"]);
  return (
    <Frame title="This account cannot unlock orvanta on this Mac">
      <Paragraphs>
        <p>{props.message}</p>
        <p className="text-ink-muted">{NOTHING_CHANGED}</p>
      </Paragraphs>
      <Alert>{newHq.failure}</Alert>
      <Actions
        primary="Set up a new HQ"
        busy={newHq.busy}
        onPrimary={() => newHq.run(() => api.hqUseNewHq())}
      >
        <Button look="quiet" disabled={props.signingOut || newHq.busy} onClick={props.onSignIn}>
          Sign in with a different account
        </Button>
      </Actions>
    </Frame>
  );
}

/**
 * Has two separate alerts, so a log that can't be shown adds its own message below and leaves the
 * original failure readable.
 */
export function Failure({ message, onRetry }: { message: string; onRetry: () => void }) {
  const showLog = useWrite(["The log", "shown"]);
  return (
    <>
      <Alert>{message}</Alert>
      <Actions primary="Try again" onPrimary={onRetry}>
        <Button look="quiet" onClick={() => showLog.run(() => api.logsReveal("km"))}>
          Show the log
        </Button>
      </Actions>
      <Alert>{showLog.failure}</Alert>
    </>
  );
}

function Paragraphs({ children }: { children: ReactNode }) {
  return <div className="flex flex-col gap-3 text-pretty text-center text-body">{children}</div>;
}

interface ActionsProps {
  readonly primary: string;
  readonly onPrimary: () => void;
  readonly busy?: boolean;
  /** The quiet ones beside "Quit". */
  readonly children?: ReactNode;
}

/**
 * The main button takes the focus when the block appears, so Enter is enough to go on. "Quit" is
 * part of the block itself and stays available in each phase that uses it, also while the main
 * action is busy.
 */
function Actions({ primary, onPrimary, busy = false, children }: ActionsProps) {
  return (
    <div className="flex flex-col gap-2">
      <Button autoFocus look="primary" size="large" busy={busy} onClick={onPrimary}>
        {primary}
      </Button>
      <div className="flex justify-center gap-2">
        {children}
        <QuitButton />
      </div>
    </div>
  );
}
