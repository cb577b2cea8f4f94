/*
 * Shows one card for each provider and one row for each of its saved keys, and lets the user add,
 * update, check and remove keys. Providers come from one hook and keys from another that is given
 * those providers, so without providers only a loading line or an empty state appears. Cards and
 * rows merely report what the user wants; the page holds the one connect dialog and the one
 * removal that all of them share. After a save or a removal the page tells the key hook, which
 * then has to account for the change.
 */
import { Plug } from "lucide-react";
import { useState } from "react";
import type { RuntimeProvider } from "../../../shared/models.ts";
import { useWrite } from "../../asking/use-write.ts";
import { sortProviders } from "../../providers/provider-catalog.ts";
import { ProviderConnectModal } from "../../providers/provider-connect-modal.tsx";
import { useRuntimeProviders } from "../../providers/use-runtime-providers.ts";
import { Button } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { InSight } from "../../ui/in-sight.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { KeyRow } from "./key-row.tsx";
import { type Connecting, ProviderCard } from "./provider-card.tsx";
import { ReturnToCreationDraft } from "./return-to-creation-draft.tsx";
import { useProviderKeys } from "./use-provider-keys.ts";

export function AiProviders() {
  const { providers, loading, error, refetch } = useRuntimeProviders();
  const keys = useProviderKeys(providers);
  const [modal, setModal] = useState<(Connecting & { provider: RuntimeProvider }) | null>(null);
  // One write state serves all rows: while any key is being removed, removal.busy blocks the
  // Remove buttons of the others too, and a failure is shown at the top of the page.
  const removal = useWrite(["The key", "removed"]);

  const handleDisconnect = async (provider: string, name: string) => {
    // The key is reported as removed only when run yields a truthy result. Otherwise its row
    // stays.
    if (await removal.run(() => keys.remove(provider, name))) keys.removed(provider, name);
  };

  return (
    <Page
      level={2}
      title="AI Providers"
      description="Configure API keys for LLM providers"
      actions={<ReturnToCreationDraft />}
    >
      {removal.failure && (
        <InSight>
          <FailureNotice>{removal.failure}</FailureNotice>
        </InSight>
      )}
      {providers.length === 0 && loading && <Reading>Loading…</Reading>}
      {providers.length === 0 && !loading && (
        <NoProviders error={error} onRetry={() => Promise.all([refetch(), keys.reload()])} />
      )}
      {providers.length > 0 && keys.failure !== null && (
        <ReadFailure onRetry={keys.reload}>Could not read the keys from your HQ.</ReadFailure>
      )}
      {sortProviders(providers).map((provider) => {
        const { id } = provider;
        // Null until the keys are known. The card then gets no rows and shows no badge, which
        // differs from an empty list, shown as having no key.
        const own = keys.of(id);
        const connect = (connecting: Connecting) => setModal({ ...connecting, provider });
        return (
          <ProviderCard
            key={id}
            provider={provider}
            keys={own}
            isStale={keys.failure !== null}
            onConnect={connect}
          >
            {own?.map((key) => (
              <KeyRow
                key={key.name}
                provider={provider}
                entry={key}
                isLast={own.length === 1}
                isRemoving={removal.busy}
                onCheck={() => keys.runCheck(id, key.name)}
                onConnect={connect}
                onRemove={() => handleDisconnect(id, key.name)}
              />
            ))}
          </ProviderCard>
        );
      })}
      {modal && (
        <ProviderConnectModal
          {...modal}
          onClose={() => setModal(null)}
          onSaved={(keyName) => {
            // A save may end after its dialog was closed and another one opened. Comparing with
            // the dialog of this render closes only the one that was saved.
            setModal((shown) => (shown === modal ? null : shown));
            keys.saved(modal.provider.id, keyName);
          }}
        />
      )}
    </Page>
  );
}

/**
 * A null error means that the read didn't fail but brought no providers, so the text then explains
 * how to get some.
 */
function NoProviders({ error, onRetry }: { error: string | null; onRetry: () => void }) {
  return (
    <EmptyState
      framed
      icon={Plug}
      title="No AI providers available"
      action={<Button onClick={onRetry}>Retry</Button>}
    >
      {error ??
        "Your HQ sent no providers. Turn on the AI providers plugin in Settings > Plugins, or install a provider plugin."}
    </EmptyState>
  );
}
