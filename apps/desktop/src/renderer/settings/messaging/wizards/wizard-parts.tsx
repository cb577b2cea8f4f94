import { Link } from "@tanstack/react-router";
import { ArrowLeft, ArrowRight, Check } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import type { MessagingAdapter } from "../../../../shared/integrations.ts";
import { isFocusLost } from "../../../hands/what-goes.ts";
import { appName, PlatformIcon } from "../../../integrations/messaging-app.tsx";
import { Button, buttonClass } from "../../../ui/button.tsx";
import { Card } from "../../../ui/card.tsx";
import { cx } from "../../../ui/cx.ts";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { Page } from "../../../ui/page.tsx";

interface WizardPageProps {
  app: MessagingAdapter;
  /** The last one, "done", has no segment of the bar; without steps there is no bar. */
  steps: readonly string[];
  index: number;
  children: ReactNode;
}

export function WizardPage({ app, steps, index, children }: WizardPageProps) {
  const segments = steps.slice(0, -1);
  return (
    <Page level={2} title={appName(app)} leading={<PlatformIcon type={app} />}>
      {segments.length > 0 && (
        <div
          role="progressbar"
          aria-label="Steps"
          aria-valuemin={0}
          aria-valuemax={segments.length}
          aria-valuenow={Math.min(index + 1, segments.length)}
          className="flex gap-1"
        >
          {segments.map((step, at) => (
            <span
              key={step}
              className={cx(
                "h-1 flex-1 rounded-full transition-colors duration-200",
                at <= index ? "bg-accent" : "bg-pressed",
              )}
            />
          ))}
        </div>
      )}
      <Card className="flex flex-col gap-4 @2xl:p-6 text-body text-ink-muted [&_strong]:font-semibold [&_strong]:text-ink">
        {children}
      </Card>
    </Page>
  );
}

interface WizardStepProps {
  title: string;
  children: ReactNode;
  /** Without it there is no forward button. */
  onNext?: (() => void) | undefined;
  /** Without it the back button is off. */
  onBack: (() => void) | undefined;
  nextLabel?: string | undefined;
  backLabel?: string;
  /** In place of the forward button, where going on takes work; a submit button answers Return. */
  action?: ReactNode;
}

export function WizardStep({
  title,
  children,
  onNext,
  onBack,
  nextLabel = "Continue",
  backLabel = "Back",
  action,
}: WizardStepProps) {
  return (
    <form
      // Each step starts anew, so that a held Return key doesn't run through them all.
      key={title}
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        onNext?.();
      }}
    >
      <StepHeading>{title}</StepHeading>
      {children}
      <div className="mt-2 flex flex-wrap justify-between gap-2">
        <Button look="quiet" className="-ml-2" disabled={!onBack} onClick={onBack}>
          <ArrowLeft />
          {backLabel}
        </Button>
        {onNext ? (
          <Button type="submit" look="primary">
            {nextLabel}
            <ArrowRight />
          </Button>
        ) : (
          action
        )}
      </div>
    </form>
  );
}

/** Takes the focus that went with the step before, unless a field of this step has taken it. */
export function StepHeading({ children }: { children: string }) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    if (isFocusLost()) heading.current?.focus();
  }, []);
  return (
    <h3 ref={heading} tabIndex={-1} className="font-semibold text-ink text-title outline-none">
      {children}
    </h3>
  );
}

export function Instructions({ lines }: { lines: readonly string[] }) {
  return (
    <ol className="flex flex-col gap-2">
      {lines.map((text, index) => (
        <Step key={text} number={index + 1} text={text} />
      ))}
    </ol>
  );
}

function Step({ number, text }: { number: number; text: string }) {
  return (
    <li className="flex items-baseline gap-3">
      <span className="grid size-5 shrink-0 place-items-center rounded-full bg-accent-soft font-semibold text-accent text-micro">
        {number}
      </span>
      <span className="text-ink">{text}</span>
    </li>
  );
}

export function InfoBox({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col items-start gap-2 rounded-control bg-raised p-3 text-ui">
      <strong>{title}</strong>
      {children}
    </div>
  );
}

export const ErrorLine = ({ children }: { children: string | null }) => (
  <FailureLine>{children === null ? null : `Error: ${children}`}</FailureLine>
);

export function Success({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col items-center gap-3 py-6 text-center">
      <span className="grid size-12 place-items-center rounded-full bg-good-soft text-good">
        <Check className="size-6" />
      </span>
      <StepHeading>{title}</StepHeading>
      {children}
    </div>
  );
}

export const DoneLink = () => (
  <Link to="/settings/messaging-apps" className={cx(buttonClass("primary"), "mt-2")}>
    Done
  </Link>
);
