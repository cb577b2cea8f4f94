import { CircleAlert, CircleCheck } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { focusUnlessWriting } from "../../hands/focus-unless-writing.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { LinkButton } from "../../ui/link-button.tsx";

interface FrameProps {
  isResolved?: boolean;
  sentence: string;
  children: ReactNode;
}

export function Frame({ isResolved = false, sentence, children }: FrameProps) {
  const Icon = isResolved ? CircleCheck : CircleAlert;
  return (
    <div
      className={cx(
        "flex gap-3 rounded-card bg-panel p-4 ring-1 ring-inset",
        isResolved ? "ring-good/30" : "ring-bad/35",
      )}
    >
      <Icon
        aria-hidden="true"
        className={cx("mt-1 size-4 shrink-0", isResolved ? "text-good" : "text-bad")}
      />
      <div className="wrap-anywhere flex min-w-0 flex-1 flex-col gap-1 text-ink-muted text-ui">
        <p className="font-medium text-body text-ink">{sentence}</p>
        {children}
      </div>
    </div>
  );
}

export const Actions = ({ children }: { children: ReactNode }) => (
  <div className="mt-2 flex flex-wrap items-center gap-x-3 gap-y-2 empty:hidden">{children}</div>
);

interface NextStepProps {
  /** The dialog that led here has closed, and this is where the keyboard goes on. */
  takesFocus: boolean;
  onClick: () => void;
  children: ReactNode;
}

export function NextStep({ takesFocus, onClick, children }: NextStepProps) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (takesFocus) focusUnlessWriting(button.current);
  }, [takesFocus]);
  return (
    <Button ref={button} look="primary" onClick={onClick}>
      {children}
    </Button>
  );
}

export const RetryFailed = () => (
  <FailureLine>The message was not sent again. Try again.</FailureLine>
);

export const ViewLogs = ({ onClick }: { onClick: () => void }) => (
  <LinkButton className="text-small" onClick={onClick}>
    View logs
  </LinkButton>
);
