import { Cloud, type LucideIcon, Server, SquareTerminal } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";
import type { GatewayConnectionStatus } from "../../../shared/hq.ts";
import { useRead } from "../../asking/use-read.ts";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { choiceClass } from "../../ui/choice.ts";
import { cx } from "../../ui/cx.ts";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { localDateAndClock } from "../../words/times.ts";
import { DeploymentNote } from "../deployment-note.tsx";
import { ChoiceFailure } from "./choice-failure.tsx";
import { ExistingStep } from "./existing-step.tsx";
import { type Action, useConnectionWizard } from "./use-connection-wizard.ts";
import { VpsStep } from "./vps-step.tsx";

type Step = "choose" | "existing" | "vps";

const STEP_OF: Record<Action, Step> = {
  local: "choose",
  known: "choose",
  test: "existing",
  save: "existing",
  vps: "vps",
};

/** Where the HQ runs: on this computer, behind a relay, or on a server that is yet to get one. */
export function GatewayConnectionWizard(props: {
  onConnected: (status: GatewayConnectionStatus) => void;
  onCancel?: () => void;
  /** Of its heading. */
  level?: 1 | 4;
}) {
  const { onCancel, level = 4 } = props;
  const wizard = useConnectionWizard(props.onConnected);
  /** The HQs that were in use before, on this computer and elsewhere. */
  const { value: known } = useRead(api.hqOthers);
  const [step, setStep] = useState<Step>("choose");
  const [cameFrom, setCameFrom] = useState<Step>("existing");
  const headingId = useId();
  const isBusy = wizard.running !== null;
  // One form's failure says nothing of the other's fields.
  const { failure } = wizard;
  const error = failure && [STEP_OF[failure.action], "choose"].includes(step) && failure.text;

  // It opens at the foot of a long card, where most of a step would lie out of sight.
  const frame = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step has a height of its own
  useEffect(() => {
    frame.current?.scrollIntoView({ block: "nearest" });
  }, [step]);

  const back = () => {
    setCameFrom(step);
    setStep("choose");
  };

  return (
    <section
      ref={frame}
      aria-labelledby={headingId}
      className="@container flex scroll-my-4 flex-col gap-3"
    >
      <header className="flex min-h-7 items-center justify-between gap-4">
        <SectionHeading as={`h${level}`} id={headingId}>
          Choose an HQ
        </SectionHeading>
        {onCancel && (
          <Button
            look="quiet"
            size="small"
            className="-mr-2"
            onClick={() => {
              wizard.cancel();
              onCancel();
            }}
          >
            Cancel
          </Button>
        )}
      </header>
      {step === "choose" && (
        <fieldset disabled={isBusy} className="flex min-w-0 flex-col gap-2">
          <Option
            icon={Server}
            title="Use this computer"
            line="Local HQ"
            busy={wizard.running === "local"}
            onClick={wizard.switchToLocal}
          />
          <Option
            icon={Cloud}
            title="Connect existing HQ"
            line="Relay URL and tokens"
            busy={wizard.running === "test" || wizard.running === "save"}
            autoFocus={cameFrom === "existing"}
            onClick={() => setStep("existing")}
          />
          <Option
            icon={SquareTerminal}
            title="Self-host on a VPS"
            line="Advanced"
            busy={wizard.running === "vps"}
            autoFocus={cameFrom === "vps"}
            onClick={() => setStep("vps")}
          />
          {/* Below the others: these come a moment later, and would push them from under a click. */}
          {known?.map(({ id, name, address, lastUsedAt }) => (
            <Option
              key={id}
              icon={address ? Cloud : Server}
              title={name}
              line={address ?? `On this computer, last used ${localDateAndClock(lastUsedAt)}`}
              busy={wizard.running === "known" && wizard.knownId === id}
              onClick={() => wizard.chooseKnown(id)}
            />
          ))}
        </fieldset>
      )}
      {step === "existing" && <ExistingStep wizard={wizard} onBack={back} />}
      {step === "vps" && <VpsStep wizard={wizard} onBack={back} />}
      <DeploymentNote onConnected={props.onConnected} />
      <ChoiceFailure>{error}</ChoiceFailure>
    </section>
  );
}

function Option(props: {
  icon: LucideIcon;
  title: string;
  line: string;
  busy: boolean;
  autoFocus?: boolean;
  onClick: () => void;
}) {
  const { icon: Icon, autoFocus } = props;
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (autoFocus) button.current?.focus();
  }, [autoFocus]);
  return (
    <button
      ref={button}
      type="button"
      aria-busy={props.busy || undefined}
      className={cx(choiceClass, "flex items-center gap-3 px-4 py-3")}
      onClick={props.onClick}
    >
      <span className="flex size-5 shrink-0 items-center justify-center text-ink-muted">
        {props.busy ? <Spinner /> : <Icon className="size-5" />}
      </span>
      <span className="flex flex-col">
        <span className="font-medium text-ui">{props.title}</span>{" "}
        <span className="text-ink-muted text-small">{props.line}</span>
      </span>
    </button>
  );
}
