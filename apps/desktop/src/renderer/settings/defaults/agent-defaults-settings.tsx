import { useRef, useState } from "react";
import { useRead } from "../../asking/use-read.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { SAVE_FAILED } from "../../asking/use-write.ts";
import { firstModelWithKey, type ModelChain } from "../../providers/model-chain.ts";
import { ModelChainEditor } from "../../providers/model-chain-editor.tsx";
import { useAvailableModels } from "../../providers/use-available-models.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { readDefaults, saveDefaultChain } from "./default-chain.ts";
import { WebSearchSettings } from "./web-search-settings.tsx";

export function AgentDefaultsSettings() {
  return (
    <Page
      level={2}
      title="Agent defaults"
      description="Defaults applied when creating and running agents."
    >
      <DefaultChain />
      <WebSearchSettings />
    </Page>
  );
}

function DefaultChain() {
  const { value: settings, failure, reload } = useRead(readDefaults);
  const { models, status, refreshing, load, refresh } = useAvailableModels();
  const { edit, save } = useChainEdits();
  const chain = edit?.chain ?? {
    model: settings?.defaultModel ?? firstModelWithKey(models),
    fallbackModels: settings?.defaultFallbackModels ?? [],
  };

  return (
    <TitledCard
      level={3}
      title="Default model chain"
      description={
        <>
          Pre-populates the model selection when creating a new agent.{" "}
          <span role="status" className="text-ink-faint">
            {edit?.state === "saving" && "Saving..."}
          </span>
        </>
      }
    >
      {failure !== null && <ReadFailure onRetry={reload}>{failure}</ReadFailure>}
      {status === "failed" && (
        <ReadFailure onRetry={load}>Could not load the models from your HQ.</ReadFailure>
      )}
      {(status === "loading" || (!settings && failure === null)) && <Reading>Loading…</Reading>}
      {settings && status === "ready" && (
        <ModelChainEditor
          {...chain}
          availableModels={models}
          onChange={save}
          onRefresh={refresh}
          refreshing={refreshing}
        />
      )}
      {edit?.state === "failed" && (
        <FailureNotice
          action={
            <Button size="small" onClick={() => save(chain)}>
              Retry
            </Button>
          }
        >
          {SAVE_FAILED}
        </FailureNotice>
      )}
    </TitledCard>
  );
}

interface ChainEdit {
  readonly chain: ModelChain;
  readonly state: "saving" | "saved" | "failed";
}

/** The newest edit. Each holds the whole chain, so what became of an older one doesn't matter. */
function useChainEdits() {
  const [edit, setEdit] = useState<ChainEdit | null>(null);
  const newest = useRef<ChainEdit | null>(null);
  const sayIfLeft = useToastIfLeft();

  const save = (chain: ModelChain) => {
    const own: ChainEdit = { chain, state: "saving" };
    const end = (state: ChainEdit["state"]) => () => {
      if (newest.current !== own) return;
      setEdit({ chain, state });
      sayIfLeft(state === "failed" ? "Could not save the default model chain. Try again." : null);
    };
    newest.current = own;
    setEdit(own);
    saveDefaultChain(chain).then(end("saved"), end("failed"));
  };
  return { edit, save };
}
