import { useEffect } from "react";
import { ACCOUNTS_CHANGED_EVENT } from "../../shared/connected-accounts.ts";
import { api } from "../lib/bridge.ts";
import { useConnectedAccountsStore } from "./connected-accounts-store.ts";
import { ACCOUNTS_CAPABILITY } from "./hq-capabilities.ts";
import { onHqChange } from "./hq-events.ts";
import { useHqCapability } from "./use-hq-capability.ts";

/** For a screen that shows accounts or held actions. Answers whether the HQ has any. */
export function useConnectedAccountsWatch(): boolean {
  const hasAccounts = useHqCapability(ACCOUNTS_CAPABILITY);
  useEffect(() => (hasAccounts ? watchConnectedAccounts() : undefined), [hasAccounts]);
  return hasAccounts;
}

/** Keeps the store in step with the active HQ; the answer ends it. */
export function watchConnectedAccounts(): () => void {
  const store = useConnectedAccountsStore.getState;
  let newest = 0;

  async function readProfile() {
    newest += 1;
    const own = newest;
    const status = await api()
      .gatewayConnectionGet()
      .catch(() => null);
    if (status && own === newest) await store().follow(status.profile);
  }

  const stopEvents = onHqChange([ACCOUNTS_CHANGED_EVENT], (told) => {
    const cursor = told?.cursor;
    const { snapshot, load } = store();
    if (!(snapshot && typeof cursor === "number" && cursor <= snapshot.cursor)) load();
  });

  const onFocus = () => void store().load();

  readProfile();
  const stops = [api().gatewayOnStatus(readProfile), stopEvents];
  window.addEventListener("focus", onFocus);
  return () => {
    for (const stop of stops) stop();
    window.removeEventListener("focus", onFocus);
  };
}
