import { createContext, type ReactNode, useContext, useState } from "react";
import { createPortal } from "react-dom";
import { QuitButton } from "../connection/waiting.tsx";
import { type SetupStep, type SkippedSteps, stepIndex } from "./setup-steps.ts";
import { StepBar } from "./step-bar.tsx";

const FooterSlot = createContext<HTMLElement | null>(null);

interface WizardShellProps {
  readonly step: SetupStep;
  readonly skipped?: SkippedSteps;
  readonly children: ReactNode;
}

/** The frame around every step: how far one is, the step itself, and the way out. */
export function WizardShell({ step, skipped, children }: WizardShellProps) {
  const [footer, setFooter] = useState<HTMLElement | null>(null);
  return (
    <div className="flex h-full flex-col">
      <header className="shrink-0 px-8 pt-7 pb-1">
        <StepBar step={step} skipped={skipped} />
      </header>
      <main className="min-h-0 flex-1 overflow-y-auto px-8 [scrollbar-gutter:stable_both-edges]">
        <div className="mx-auto flex min-h-full w-full max-w-140 flex-col py-4">
          <FooterSlot value={footer}>{children}</FooterSlot>
        </div>
      </main>
      <footer className="flex h-13 shrink-0 items-center gap-2 border-line border-t px-5">
        <div ref={setFooter} className="contents" />
        <p className="ml-auto px-3 text-ink-faint text-small">
          Step {stepIndex(step)} of 4{step === "phone" && " · optional"}
        </p>
        <span className="h-4 w-px bg-line" />
        <QuitButton />
      </footer>
    </div>
  );
}

/** Buttons of a step that stand in the wizard's footer for as long as the step shows them. */
export function FooterActions({ children }: { children: ReactNode }) {
  const footer = useContext(FooterSlot);
  return footer && createPortal(children, footer);
}
