import { useCallback, useEffect, useState } from "react";
import { createLatest } from "../../../shared/latest.ts";
import type { SetupStatus } from "../../../shared/setup.ts";
import { useAccountAuth } from "../../account/use-account-auth.ts";
import { HQ_OWNER_KEY } from "../../account/user-memory.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { api } from "../../lib/api.ts";
import { readStored, writeStored } from "../../lib/page-storage.ts";
import { readSetupStatus } from "./early-status.ts";

/** The longest that the launch screen waits to learn whose HQ this is. */
const ACCOUNT_CHECK_LIMIT_MS = 3_000;
/** Until the account can tell it. */
const CHECK_AGAIN_MS = 10_000;

const READY: SetupStatus = { state: "ready" };

export type Launch = ReturnType<typeof useLaunch>;

export function useLaunch() {
  /** None before the first answer. */
  const [status, setStatus] = useState<SetupStatus | null>(null);
  const [latest] = useState(createLatest);
  const ready = status?.state === "ready";

  const ask = useCallback(
    async (pushed: boolean) => {
      const reading = latest.begin();
      const answer = await readSetupStatus().catch(
        (error): SetupStatus => ({ state: "gateway-failed", error: ipcErrorMessage(error) }),
      );
      // The answer may have waited long for an HQ in whose place there is another one by now.
      if (!reading.isNews()) return;
      setStatus((current) => {
        // Of all that is pushed, only a locked store interrupts the user's work in the shell.
        const stays = pushed && current?.state === "ready" && answer.state !== "store-locked";
        return stays ? current : answer;
      });
    },
    [latest],
  );

  useEffect(() => {
    ask(false);
    return api.onSetupChanged(() => ask(true));
  }, [ask]);

  const setUpNewHq = useCallback(() => setStatus({ state: "needs-setup" }), []);
  const accountChecked = useAccountCheck(ready, setUpNewHq);

  return {
    status,
    ready,
    /** The shell waits for it, so that nobody sees the HQ of another account. */
    accountChecked,
    askAgain: useCallback(() => ask(false), [ask]),
    /** A screen made the application ready by itself. */
    becomeReady: useCallback(() => setStatus(READY), []),
  };
}

/** True for the rest of the page's life once the check has ended, one way or another. */
function useAccountCheck(ready: boolean, onOtherAccount: () => void): boolean {
  const { isLoaded, isSignedIn, userId, orgId } = useAccountAuth();
  const [checked, setChecked] = useState(() => readStored(HQ_OWNER_KEY) !== undefined);

  useEffect(() => {
    if (!ready || checked) return;
    if (isLoaded && !isSignedIn) return setChecked(true);
    const timer = setTimeout(() => setChecked(true), ACCOUNT_CHECK_LIMIT_MS);
    return () => clearTimeout(timer);
  }, [ready, checked, isLoaded, isSignedIn]);

  useEffect(() => {
    if (!ready || !isSignedIn || !userId || !orgId) return;
    let current = true;
    let next: ReturnType<typeof setTimeout> | undefined;
    if (readStored(HQ_OWNER_KEY) !== userId) writeStored(HQ_OWNER_KEY, undefined);
    const check = async () => {
      const facts = await api
        .setupFacts()
        .catch((error) => console.warn("HQ account check failed; keeping the app", error));
      const isOthers = facts?.otherAccountHq === true && (await isThisComputersHqInUse());
      if (!current) return;
      if (isOthers) onOtherAccount();
      if (facts && !facts.isOwnerUnknown) writeStored(HQ_OWNER_KEY, isOthers ? undefined : userId);
      setChecked(true);
      clearTimeout(next);
      // Started while the account was away, the page may show an HQ of somebody else.
      if (!facts || facts.isOwnerUnknown) next = setTimeout(check, CHECK_AGAIN_MS);
    };
    check();
    const stop = api.onHqSwitched(check);
    return () => {
      current = false;
      clearTimeout(next);
      stop();
    };
  }, [ready, isSignedIn, userId, orgId, onOtherAccount]);

  return checked;
}

/** If not, it doesn't matter whose this computer's HQ is: the user has the keys of the one in use. */
const isThisComputersHqInUse = () =>
  api.gatewayConnectionGet().then(
    ({ profile }) => profile.mode === "local",
    () => true,
  );
