import { useCallback, useRef, useState } from "react";
import type { ProviderKeyCheck } from "../../shared/models.ts";
import { parseProviderSecretKey } from "../../shared/provider-credentials.ts";
import { tellLateChange } from "../asking/late-changes.ts";
import { useIsShown } from "../asking/use-is-shown.ts";
import { api } from "../lib/api.ts";

export type KeyCheck = ProviderKeyCheck | "checking";

const NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };

/** By "slot", whatever the caller tells its checks apart by: a key, or a run that failed. */
export function useKeyChecks() {
  const [checks, setChecks] = useState<ReadonlyMap<string, KeyCheck>>(new Map());
  const newest = useRef(new Map<string, { isRunning: boolean }>()).current;
  const isShown = useIsShown();

  /** Has the HQ ask the provider whether it accepts the key. A slot's newest check wins. */
  const startCheck = useCallback(
    async (slot: string, provider: string, keyName: string) => {
      const own = { isRunning: true };
      newest.set(slot, own);
      setChecks((known) => new Map(known).set(slot, "checking"));
      const answer = await api.credentialsCheckKey(provider, keyName).catch(() => NOT_CHECKED);
      own.isRunning = false;
      if (newest.get(slot) === own) setChecks((known) => new Map(known).set(slot, answer));
      if (!isShown()) tellLateChange();
    },
    [newest, isShown],
  );

  /** Reads what the HQ remembers of the key's last check; it never replaces a live one's news. */
  const readStoredCheck = useCallback(
    async (slot: string, provider: string, keyName: string) => {
      const live = newest.get(slot);
      if (live?.isRunning) return;
      const answer = await api.credentialsKeyCheck(provider, keyName).catch(() => null);
      if (newest.get(slot) !== live) return;
      // A read that failed says nothing against what is known.
      setChecks((known) => new Map(known).set(slot, answer ?? known.get(slot) ?? NOT_CHECKED));
    },
    [newest],
  );

  return { checks, startCheck, readStoredCheck };
}

/** The names of one provider's keys among all the HQ's credentials, in their order. */
export const providerKeyNames = (keys: readonly string[], provider: string): string[] =>
  keys.flatMap((key) => {
    const name = parseProviderSecretKey(key);
    return name?.provider === provider ? [name.keyName] : [];
  });
