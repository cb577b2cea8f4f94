/*
 * Lays out the form for a new agent and sends it. The fields read and write the shared creation
 * draft, while useAgentCreation supplies the object that checks the HQ, places the focus and
 * submits. The fieldset is locked in every phase but "draft"; the footer stands outside it and
 * isn't disabled along with it. Enter in a text field and the form's own submit event both end in
 * creation.submit().
 */
import { type KeyboardEvent, useRef } from "react";
import { useStore } from "zustand";
import {
  type CreationDraft,
  updateCreationDraft,
  useCreationDraft,
} from "../agent-parts/creation/creation-draft.ts";
import { ALL_TOOL_IDS } from "../agent-parts/tools/tool-table.ts";
import { isComposing } from "../hands/is-composing.ts";
import { Card } from "../ui/card.tsx";
import { TextArea, TextField } from "../ui/field.tsx";
import { FoldingCard } from "../ui/folding-card.tsx";
import { Notice } from "../ui/notice.tsx";
import { Page } from "../ui/page.tsx";
import { dotted } from "../words/dotted.ts";
import { plural } from "../words/plural.ts";
import { AdvancedSection } from "./advanced-section.tsx";
import { CreationFooter } from "./creation-footer.tsx";
import { ModelSection } from "./model-section.tsx";
import { useAgentCreation } from "./use-agent-creation.ts";

export function DeployWizard() {
  const form = useRef<HTMLFormElement>(null);
  // Gets the form's ref because it looks up the data-focus elements inside it when the focus has
  // to move.
  const creation = useAgentCreation(form);
  const { draft, phase, error, wrongField, previousUncertainDraft } = useCreationDraft();
  // There is no setup until a check has succeeded, hence the fallback.
  const target = useStore(creation.view, ({ setup }) => setup?.label ?? "Unknown");

  // The browser would ignore Enter while the button is off, and nobody would learn what is missing.
  const submitOnEnter = (event: KeyboardEvent) => {
    // Only input elements are handled: Enter in the instructions still breaks the line, and on a
    // button it still presses it.
    if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return;
    // Enter that confirms composed text must not send the form.
    if (isComposing(event.nativeEvent)) return;
    // Stops the browser's implicit submit, which would run onSubmit as well and submit twice for
    // one key.
    event.preventDefault();
    // The model picker's search field lies inside this form too. Its type is "search", so Enter
    // there never creates an agent.
    if (event.target.type === "text") creation.submit();
  };

  return (
    <form
      ref={form}
      aria-label="Create agent"
      className="flex min-h-0 flex-1 flex-col"
      onKeyDown={submitOnEnter}
      onSubmit={(event) => {
        // Without this the browser would send the form itself and load a new page.
        event.preventDefault();
        creation.submit();
      }}
    >
      <Page title="Create agent">
        {previousUncertainDraft && <PreviousDraft draft={previousUncertainDraft} />}
        <fieldset disabled={phase !== "draft"} className="flex min-w-0 flex-col gap-4">
          <TextField
            compact
            label="Agent name"
            data-focus="name"
            autoComplete="off"
            value={draft.name}
            error={wrongField === "name" && error}
            onChange={(event) => updateCreationDraft({ name: event.target.value })}
          />
          <ModelSection creation={creation} />
          <TextArea
            label="Instructions (optional)"
            hint="You can give the task in chat."
            rows={2}
            value={draft.systemPrompt}
            onChange={(event) => updateCreationDraft({ systemPrompt: event.target.value })}
          />
          <Card className="flex flex-col gap-0.5">
            <p className="font-medium">Target HQ: {target}</p>
            <p className="text-ink-muted">{toolsLine(draft.tools.length)}</p>
            <p className="text-ink-faint text-small">
              Change tools in Advanced. The agent can also use tools and plugins set up in this HQ.
            </p>
          </Card>
          <AdvancedSection creation={creation} />
        </fieldset>
      </Page>
      <CreationFooter creation={creation} />
    </form>
  );
}

/**
 * Shows the earlier draft read-only, so the user can compare it with the agents that exist. The
 * model's stored label is preferred, and its id steps in where there is none.
 */
function PreviousDraft({ draft }: { draft: CreationDraft }) {
  return (
    <>
      <Notice tone="warn">
        The previous request may have created an agent. This is a new draft.
      </Notice>
      <FoldingCard title="Previous uncertain draft">
        <div className="wrap-anywhere flex flex-col gap-1 text-ink-muted">
          <p>Name: {draft.name}</p>
          <p>Model: {dotted(draft.modelLabel || draft.model, draft.modelProvider)}</p>
          <p>Instructions: {draft.systemPrompt || "(empty)"}</p>
        </div>
      </FoldingCard>
    </>
  );
}

/**
 * Compares the number of chosen tools, not their ids. If there were five optional tools, 5 would
 * give "All 5 optional tools selected" and 0 "No optional tools selected".
 */
function toolsLine(count: number): string {
  if (count === ALL_TOOL_IDS.length) return `All ${count} optional tools selected`;
  return `${count === 0 ? "No optional tools" : plural(count, "optional tool")} selected`;
}
