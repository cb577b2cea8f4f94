import type { ReactNode } from "react";
import { OrvantaMark } from "../ui/brand-mark.tsx";
import { cx } from "../ui/cx.ts";

/** Prepares the user for the system's question about the keychain. */
export function KeychainExplanation() {
  return (
    <>
      <KeychainPromptPreview />
      <p>
        Click Always Allow. Then your Mac does not ask again. orvanta uses this to keep your HQ keys
        safe.
      </p>
    </>
  );
}

export function KeychainPromptPreview() {
  return (
    <div
      role="img"
      aria-label="Example of the macOS keychain window"
      className="pointer-events-none mx-auto flex w-full max-w-sm select-none items-start gap-4 rounded-card bg-overlay p-4 text-left text-ink text-small ring-1 ring-line-strong ring-inset"
    >
      <OrvantaMark size={40} />
      <div className="flex min-w-0 flex-col gap-3">
        <strong className="font-semibold">
          orvanta wants to use your confidential information stored in “zelk-kelmora” in your
          keychain.
        </strong>
        <span className="text-ink-muted">To allow this, enter the “login” keychain password.</span>
        <span className="flex items-center gap-2">
          Password:
          <span className="h-5 flex-1 rounded-small bg-canvas ring-1 ring-line-strong ring-inset" />
        </span>
        <span className="flex justify-between gap-2">
          <PromptButton recommended>Always Allow</PromptButton>
          <PromptButton>Deny</PromptButton>
          <PromptButton>Allow</PromptButton>
        </span>
      </div>
    </div>
  );
}

const PromptButton = ({
  recommended = false,
  children,
}: {
  recommended?: boolean;
  children: ReactNode;
}) => (
  <span
    className={cx(
      "rounded-small bg-line-strong px-2.5 py-0.5",
      recommended && "outline-2 outline-warn outline-offset-2",
    )}
  >
    {children}
  </span>
);
