/*
 * Shows the chosen model with the result of the HQ check, and opens the picker beneath it. The
 * view store of the creation holds the setup, the running check, its error and whether the picker
 * is open; the draft holds the model together with its label and provider. The name shown
 * therefore doesn't depend on the setup and stays readable while that is null or lacks the model.
 * Choices go back through creation.selectModel, and both refresh buttons call creation.load(true).
 */
import { Link } from "@tanstack/react-router";
import { useId } from "react";
import { useStore } from "zustand";
import { useCreationDraft } from "../agent-parts/creation/creation-draft.ts";
import { Button, buttonClass } from "../ui/button.tsx";
import { cx } from "../ui/cx.ts";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { LABEL_CLASS } from "../ui/section-heading.tsx";
import type { AgentCreation } from "./agent-creation.ts";
import { CreationModelPicker } from "./creation-model-picker.tsx";
import { MODEL_UNAVAILABLE } from "./creation-protocol.ts";
import { creationSetupMessage } from "./creation-setup.ts";

/** The chosen model, whether the HQ is ready for it, and the way out when it isn't. */
export function ModelSection({ creation }: { creation: AgentCreation }) {
  const { setup, checking, setupError, picker } = useStore(creation.view);
  // Selects the whole draft, so typing in another field of the form renders this section again
  // too.
  const { model, modelLabel, modelProvider } = useCreationDraft(({ draft }) => draft);
  // Links the visible heading to the section, with an id that stays unique on the page.
  const labelId = useId();

  // Also false while there is no setup, which keeps the retry button and the settings link in
  // view.
  const isReady = setup?.status === "ready";
  // Undefined when the setup is absent or its catalog no longer has the model.
  const chosen = setup?.models.find(({ value }) => value === model);
  // Warns only once the HQ is ready: before that a failed catalog or key check would make a good
  // model look missing. A model gone from the catalog and one without a key count alike, since
  // chosen?.available is falsy for both.
  const selectedMissing = isReady && model !== "" && !chosen?.available;
  // A setup goes before an error. With status "ready" and a keyless model this reads "No key
  // needed"; without a setup the error's sentence stands here, or the general one if there is no
  // error either.
  const found = setup
    ? creationSetupMessage(setup.status, chosen?.keyless)
    : (setupError?.sentence ?? "Setup status is Unknown. Retry the check.");

  return (
    <section aria-labelledby={labelId} className="flex flex-col gap-1.5">
      <span id={labelId} className={LABEL_CLASS}>
        Model
      </span>
      <div className="flex h-10 items-center gap-3 rounded-control bg-panel pr-1.5 pl-3 ring-1 ring-line ring-inset">
        <p className={cx("min-w-0 flex-1 truncate text-body", !model && "text-ink-faint")}>
          {modelLabel || model || "No model selected"}
          {modelProvider && <span className="text-ink-muted"> · {modelProvider}</span>}
        </p>
        <Button
          size="small"
          aria-label="Change model"
          aria-expanded={picker}
          data-focus="model"
          onClick={() => creation.view.setState({ picker: !picker })}
        >
          Change
        </Button>
      </div>
      {picker && (
        <CreationModelPicker
          models={setup?.models ?? []}
          chosen={model}
          checking={checking}
          onSelect={creation.selectModel}
          onRefresh={() => creation.load(true)}
          onClose={creation.closePicker}
        />
      )}
      {/* As high with the buttons as without: the form below doesn't jump when the HQ is ready. */}
      <div className="flex min-h-7 flex-wrap items-center justify-between gap-x-4 gap-y-1.5">
        <p
          role="status"
          className={cx("text-small", checking || isReady ? "text-ink-faint" : "text-warn")}
        >
          {checking ? "Checking HQ and providers…" : found}
        </p>
        {!isReady && (
          <div className="flex animate-appear-late gap-2">
            <Button
              size="small"
              aria-label="Refresh models"
              disabled={checking}
              onClick={() => creation.load(true)}
            >
              Retry
            </Button>
            {setupError?.kind === "hqUnidentified" ? (
              <Link to="/settings" className={buttonClass("secondary", "small")}>
                HQ settings
              </Link>
            ) : (
              <Link to="/settings/ai-providers" className={buttonClass("secondary", "small")}>
                {setup?.status === "no-provider" ? "Add provider" : "Set up providers"}
              </Link>
            )}
          </div>
        )}
      </div>
      <FailureNotice>{selectedMissing && MODEL_UNAVAILABLE}</FailureNotice>
    </section>
  );
}
