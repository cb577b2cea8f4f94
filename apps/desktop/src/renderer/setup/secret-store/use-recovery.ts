import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { RecoveryProgress, RecoveryResult, StoreRecovery } from "../../../shared/setup.ts";
import { useSignOut } from "../../account/user-sign-out.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { api } from "../../lib/api.ts";

const SIGN_OUT_FAILED =
  "orvanta could not end the old sign-in. Check the internet connection, then try again.";

type Phase =
  | { readonly name: "explain"; readonly error?: string }
  | { readonly name: "sign-in" }
  | { readonly name: "working"; readonly failure?: StoreRecovery["failure"] }
  | { readonly name: "other-account"; readonly message: string };

/** The way from a locked store through a new sign-in and the main process's unlock. */
export function useRecovery(initial: StoreRecovery | undefined, onRecovered: () => Promise<void>) {
  const signOut = useSignOut();
  const [phase, setPhase] = useState<Phase>(
    initial ? { name: "working", failure: initial.failure } : { name: "explain" },
  );
  const [progress, setProgress] = useState<RecoveryProgress | undefined>(initial?.progress);
  const [signingOut, setSigningOut] = useState(false);
  useEffect(() => api.onSecretStoreProgress(setProgress), []);

  const join = async () => {
    setPhase({ name: "working" });
    const result = await api
      .secretStoreRecover()
      .catch(
        (error): RecoveryResult => ({ ok: false, step: "stop", message: ipcErrorMessage(error) }),
      );
    if (result.ok) await onRecovered();
    setPhase(phaseAfter(result));
  };

  const isJoinDue = useRef(initial !== undefined && !initial.failure);
  const joinOnce = useEffectEvent(() => {
    if (isJoinDue.current) void join();
    isJoinDue.current = false;
  });
  useEffect(() => joinOnce(), []);

  return {
    phase,
    progress,
    signingOut,
    back: () => setPhase({ name: "explain" }),
    recover() {
      setProgress(undefined);
      void join();
    },
    /** A session from before the lock proves nothing about who sits here now. */
    async signInAgain() {
      setSigningOut(true);
      try {
        await signOut();
        setPhase({ name: "sign-in" });
      } catch {
        setPhase({ name: "explain", error: SIGN_OUT_FAILED });
      }
      setSigningOut(false);
    },
  };
}

function phaseAfter(result: RecoveryResult): Phase {
  // Only seen when the store has locked once more.
  if (result.ok) return { name: "explain" };
  if (result.step === "sign-in") return { name: "explain", error: result.message };
  if (result.step === "other-account") return { name: "other-account", message: result.message };
  return { name: "working", failure: result };
}
