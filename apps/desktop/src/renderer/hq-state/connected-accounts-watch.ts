import { useEffect } from "react";
import { ACCOUNTS_CHANGED_EVENT } from "../../shared/connected-accounts.ts";
import { api } from "../lib/api.ts";
import { useConnectedAccountsStore } from "./connected-accounts-store.ts";
import { onHqChange } from "./hq-events.ts";
import { useHqCapability } from "./use-hq-capability.ts";

/** For a screen that shows accounts or held actions. Answers whether the HQ has any. */
export function useConnectedAccountsWatch(): boolean {
  const hasAccounts = useHqCapability("accounts-v1");
  useEffect(() => (hasAccounts ? watchConnectedAccounts() : undefined), [hasAccounts]);
  return hasAccounts;
}

const READ_AGAIN_MS = 5000;

/** Keeps the store in step with the active HQ; the answer ends it. */
export function watchConnectedAccounts(): () => void {
  const store = useConnectedAccountsStore.getState;
  const load = () => void store().load();
  let retry: ReturnType<typeof setTimeout> | undefined;

  // Without the accounts a held action has no yes and no, and nothing tells when a read would succeed.
  const stopRetrying = useConnectedAccountsStore.subscribe(({ readError }) => {
    clearTimeout(retry);
    if (readError) retry = setTimeout(load, READ_AGAIN_MS);
  });

  const stopEvents = onHqChange([ACCOUNTS_CHANGED_EVENT], (told) => {
    const cursor = told?.cursor;
    const { snapshot } = store();
    if (!(snapshot && typeof cursor === "number" && cursor <= snapshot.cursor)) load();
  });

  load();
  const stops = [api.gatewayOnStatus(load), stopEvents, stopRetrying];
  window.addEventListener("focus", load);
  return () => {
    for (const stop of stops) stop();
    clearTimeout(retry);
    window.removeEventListener("focus", load);
  };
}
