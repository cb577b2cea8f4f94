import { useStore } from "zustand";
import { BrowserInstallCard } from "../agent-parts/browser/browser-install-card.tsx";
import { updateCreationDraft, useCreationDraft } from "../agent-parts/creation/creation-draft.ts";
import { ToolPicker } from "../agent-parts/tools/tool-picker.tsx";
import { BROWSER_TOOL } from "../agent-parts/tools/tool-table.ts";
import { WorkspaceField } from "../agent-parts/workspace-field.tsx";
import { bringIntoView } from "../ui/bring-into-view.ts";
import { Button } from "../ui/button.tsx";
import { TextField } from "../ui/field.tsx";
import { FoldingCard } from "../ui/folding-card.tsx";
import type { AgentCreation } from "./agent-creation.ts";

export function AdvancedSection({ creation }: { creation: AgentCreation }) {
  const { view } = creation;
  const { advanced, fallbackText, showBrowserConsent } = useStore(view);
  const { draft, wrongField } = useCreationDraft();
  const setWorkspace = (workspace: string) => updateCreationDraft({ workspace });
  return (
    <FoldingCard
      title="Advanced"
      open={advanced}
      onOpenChange={(open) => view.setState({ advanced: open })}
    >
      <div ref={bringIntoView} className="flex scroll-mt-20 scroll-mb-8 flex-col gap-5">
        <TextField
          compact
          label="Fallback model IDs"
          hint="Optional. Separate IDs with commas. Each model must be in the current HQ catalog and have a provider key."
          data-focus="fallbacks"
          spellCheck={false}
          aria-invalid={wrongField === "fallbacks" || undefined}
          value={fallbackText ?? draft.fallbackModels.join(", ")}
          onChange={(event) => creation.typeFallbacks(event.target.value)}
        />
        <ToolPicker tools={draft.tools} onChange={creation.chooseTools} />
        {showBrowserConsent && draft.tools.includes(BROWSER_TOOL) && (
          <BrowserInstallCard onDismiss={() => view.setState({ showBrowserConsent: false })} />
        )}
        <WorkspaceField
          label="Working folder"
          placeholder="Automatic"
          value={draft.workspace}
          onType={setWorkspace}
          onBrowse={creation.browseWorkspace}
          reset={<Button onClick={() => setWorkspace("")}>Use automatic folder</Button>}
        />
      </div>
    </FoldingCard>
  );
}
