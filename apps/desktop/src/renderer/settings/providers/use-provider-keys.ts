import { useEffect, useRef } from "react";
import type { RuntimeProvider } from "../../../shared/models.ts";
import { providerSecretKey } from "../../../shared/provider-credentials.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useRead } from "../../asking/use-read.ts";
import { removeCredential } from "../../hq-state/credentials.ts";
import { api } from "../../lib/api.ts";
import { type KeyCheck, providerKeyNames, useKeyChecks } from "../../providers/key-checks.ts";
import { refreshModels } from "../../providers/use-available-models.ts";
import { checkSlot, keysOf, type ProviderKeyEntry } from "./provider-keys.ts";

export interface CheckedKey extends ProviderKeyEntry {
  /** None until the HQ has told what it remembers. */
  readonly check: KeyCheck | undefined;
}

/** The names of the HQ's provider keys, and whether the providers accepted them. */
export function useProviderKeys(providers: readonly RuntimeProvider[]) {
  const { value: credentials, failure, reload, refresh, put } = useRead(api.credentialsList);
  useKeptFresh(refresh);
  const { checks, startCheck, readStoredCheck } = useKeyChecks();
  /** For what ends after the keys have changed again. */
  const known = useRef(credentials);
  known.current = credentials;

  useEffect(() => {
    for (const { id } of providers) {
      for (const name of providerKeyNames(credentials ?? [], id)) {
        readStoredCheck(checkSlot(id, name), id, name);
      }
    }
  }, [providers, credentials, readStoredCheck]);

  const runCheck = (provider: string, name: string) =>
    void startCheck(checkSlot(provider, name), provider, name);

  return {
    failure,
    reload,
    runCheck,
    /** Null until a list was read. */
    of: (provider: string): readonly CheckedKey[] | null =>
      credentials
        ? keysOf(credentials, provider).map((key) => ({
            ...key,
            check: checks.get(checkSlot(provider, key.name)),
          }))
        : null,
    /** A key was stored: every key of its provider is checked anew. */
    saved(provider: string, name: string) {
      const held = known.current;
      const names = new Set([...providerKeyNames(held ?? [], provider), name]);
      for (const each of names) runCheck(provider, each);
      // A distant HQ takes a moment to list it.
      const stored = providerSecretKey(provider, name);
      if (held && !held.includes(stored)) put([...held, stored]);
      reload();
      refreshModels();
    },
    remove: (provider: string, name: string) => removeCredential(providerSecretKey(provider, name)),
    removed(provider: string, name: string) {
      const key = providerSecretKey(provider, name);
      // It is gone even if the list can't be read now.
      if (known.current) put(known.current.filter((credential) => credential !== key));
      reload();
      refreshModels();
    },
  };
}
