import { useCallback, useEffect, useState } from "react";
import type { ProviderFailure } from "../../shared/chat-frames.ts";
import { api } from "../lib/bridge.ts";
import { Dialog } from "../ui/dialog.tsx";
import { ReadFailure } from "../ui/read-state.tsx";
import { providerKeyNames } from "./key-checks.ts";
import { ProviderConnectModal } from "./provider-connect-modal.tsx";
import { useRuntimeProviders } from "./use-runtime-providers.ts";

export interface ProviderRepairDialogProps {
  failure: ProviderFailure;
  onClose: () => void;
  onSaved: (keyName: string) => void;
  /** No dialog can be shown for this provider. */
  onUnknownProvider: () => void;
}

const METHODS = { oauth: "oauth", api_key: "key" } as const;

/** Replaces the key or the sign-in that a run has failed with. */
export function ProviderRepairDialog({
  failure,
  onClose,
  onSaved,
  onUnknownProvider,
}: ProviderRepairDialogProps) {
  const { providers, loading } = useRuntimeProviders();
  const provider = providers.find(({ id }) => id === failure.provider);
  const [suspects, readSuspects] = useSuspectKeys(failure);
  const isUnknown = !loading && !provider;
  useEffect(() => {
    if (isUnknown) onUnknownProvider();
  }, [isUnknown, onUnknownProvider]);

  // One dialog may follow the other here, and the second doesn't know where the focus came from.
  const [opener] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (opener instanceof HTMLElement && document.activeElement === document.body) opener.focus();
    },
    [opener],
  );

  if (!provider || suspects === "unread") return null;
  // A guessed name could overwrite a key that works.
  if (suspects === "unreadable") {
    return (
      <Dialog open onOpenChange={onClose} title={`Connect to ${provider.label}`} closeButton>
        <ReadFailure onRetry={readSuspects}>Your saved keys could not be read.</ReadFailure>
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
  const [stored, setStored] = useState<readonly string[] | "unread" | "unreadable">("unread");
  const isUnattributed = !credentialSlot && category !== "missing_credential";
  const read = useCallback(() => {
    api()
      .credentialsList()
      .then(
        (keys) => setStored(providerKeyNames(keys, provider)),
        () => setStored("unreadable"),
      );
  }, [provider]);
  useEffect(() => {
    if (isUnattributed) read();
  }, [isUnattributed, read]);
  return [isUnattributed ? stored : [credentialSlot || "default"], read] as const;
}
