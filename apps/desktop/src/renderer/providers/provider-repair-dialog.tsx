import { useCallback, useEffect, useState } from "react";
import type { ProviderFailure } from "../../shared/chat-frames.ts";
import { isTrialKeyName } from "../../shared/provider-credentials.ts";
import { useRead } from "../asking/use-read.ts";
import { isFocusLost } from "../hands/what-goes.ts";
import { api } from "../lib/api.ts";
import { Dialog } from "../ui/dialog.tsx";
import { ReadFailure, Reading } from "../ui/read-state.tsx";
import { providerKeyNames } from "./key-checks.ts";
import { ProviderConnectModal } from "./provider-connect-modal.tsx";
import { providerLabel } from "./provider-labels.ts";
import { useRuntimeProviders } from "./use-runtime-providers.ts";

export interface ProviderRepairDialogProps {
  failure: ProviderFailure;
  onClose: () => void;
  onSaved: (keyName: string) => void;
  /** No dialog can be shown for this provider. */
  onUnknownProvider: () => void;
}

const METHODS = { oauth: "oauth", api_key: "key" } as const;

/** A wait that is shorter goes by unseen; after it the click would seem to have been lost. */
const UNSEEN_WAIT_MS = 400;

/** Replaces the key or the sign-in that a run has failed with. */
export function ProviderRepairDialog({
  failure,
  onClose,
  onSaved,
  onUnknownProvider,
}: ProviderRepairDialogProps) {
  const { providers, loading, error, refetch } = useRuntimeProviders();
  const provider = providers.find(({ id }) => id === failure.provider);
  const { value: suspects, failure: keysError, reload: readKeys } = useSuspectKeys(failure);
  const isUnknown = !loading && error === null && !provider;
  useEffect(() => {
    if (isUnknown) onUnknownProvider();
  }, [isUnknown, onUnknownProvider]);

  // One dialog may follow the other here, and the second doesn't know where the focus came from.
  const [opener] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (opener instanceof HTMLElement && isFocusLost()) opener.focus();
    },
    [opener],
  );

  const [hasWaited, setWaited] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setWaited, UNSEEN_WAIT_MS, true);
    return () => clearTimeout(timer);
  }, []);

  // A guessed name could overwrite a key that works.
  if (!provider || !suspects) {
    const isUnreadable = error !== null || keysError !== null;
    if (isUnknown || !(isUnreadable || hasWaited)) return null;
    const readAgain = () => {
      if (!provider) refetch();
      if (keysError !== null) readKeys();
    };
    const title = `Connect to ${providerLabel(failure.provider, providers)}`;
    return (
      <Dialog open onOpenChange={onClose} title={title} closeButton>
        {isUnreadable ? (
          <ReadFailure onRetry={readAgain}>
            {error === null ? "Your saved keys" : "The AI providers"} could not be read.
          </ReadFailure>
        ) : (
          <Reading>Asking your HQ…</Reading>
        )}
      </Dialog>
    );
  }
  const areSeveral = suspects.length > 1;
  return (
    <ProviderConnectModal
      provider={provider}
      keyName={areSeveral ? "" : (suspects[0] ?? "default")}
      keyChoices={areSeveral ? suspects : undefined}
      methods={failure.authMethod ? METHODS[failure.authMethod] : "all"}
      onClose={onClose}
      onSaved={onSaved}
    />
  );
}

/** The names of the keys that may have failed: the one that the HQ names, else all of the provider. */
function useSuspectKeys({ provider, credentialSlot, category }: ProviderFailure) {
  const slot = isTrialKeyName(credentialSlot ?? "") ? null : credentialSlot;
  const isUnattributed = !slot && category !== "missing_credential";
  const read = useCallback(
    async () => (isUnattributed ? providerKeyNames(await api.credentialsList(), provider) : []),
    [isUnattributed, provider],
  );
  const stored = useRead(read);
  return { ...stored, value: isUnattributed ? stored.value : [slot || "default"] };
}
