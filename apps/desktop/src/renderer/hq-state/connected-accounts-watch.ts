import { useEffect } from "react";
import { ACCOUNTS_CHANGED_EVENT } from "../../shared/connected-accounts.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import { api } from "../lib/bridge.ts";
import { useConnectedAccountsStore } from "./connected-accounts-store.ts";
import { ACCOUNTS_CAPABILITY } from "./hq-capabilities.ts";
import { onHqChange } from "./hq-events.ts";
import { readConnectionProfile, useHqCapability } from "./use-hq-capability.ts";

/** For a screen that shows accounts or held actions. Answers whether the HQ has any. */
export function useConnectedAccountsWatch(): boolean {
  const hasAccounts = useHqCapability(ACCOUNTS_CAPABILITY);
  useEffect(() => (hasAccounts ? watchConnectedAccounts() : undefined), [hasAccounts]);
  return hasAccounts;
}

const READ_AGAIN_MS = 5000;

/** Keeps the store in step with the active HQ; the answer ends it. */
export function watchConnectedAccounts(): () => void {
  const store = useConnectedAccountsStore.getState;
  const latest = createLatest();
  let retry: ReturnType<typeof setTimeout> | undefined;

  async function readProfile() {
    const reading = latest.begin();
    const profile = await readConnectionProfile().catch(() => null);
    if (!reading.isNews()) return;
    if (profile) useConnectedAccountsStore.setState({ signsInHere: hqSignsInHere(profile) });
    await store().load();
  }

  // Without the accounts a held action has no yes and no, and nothing tells when a read would succeed.
  const stopRetrying = useConnectedAccountsStore.subscribe(({ readError }) => {
    clearTimeout(retry);
    if (readError) retry = setTimeout(() => store().load(), READ_AGAIN_MS);
  });

  const stopEvents = onHqChange([ACCOUNTS_CHANGED_EVENT], (told) => {
    const cursor = told?.cursor;
    const { snapshot, load } = store();
    if (!(snapshot && typeof cursor === "number" && cursor <= snapshot.cursor)) load();
  });

  const onFocus = () => void store().load();

  readProfile();
  const stops = [api().gatewayOnStatus(readProfile), stopEvents, stopRetrying];
  window.addEventListener("focus", onFocus);
  return () => {
    for (const stop of stops) stop();
    latest.outdate();
    clearTimeout(retry);
    window.removeEventListener("focus", onFocus);
  };
}

const hqSignsInHere = ({ mode }: GatewayConnectionProfile): boolean => mode === "local";
