import { useCallback, useEffect, useRef, useState } from "react";
import { api } from "../../lib/bridge.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { Button } from "../../ui/button.tsx";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { HqStartFailure } from "../hq-start-failure.tsx";
import { KeychainExplanation } from "./keychain-explanation.tsx";

/** The later steps talk to an HQ that exists already, so it has to run first. */
export function StartHqStep({ onStarted }: { onStarted: () => void }) {
  const [phase, setPhase] = useState<"checking" | "explain" | "starting" | "failed">("checking");
  const [error, setError] = useState("");
  const isRunning = useRef(false);
  const isShown = useRef(false);

  const start = useCallback(async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    setPhase("starting");
    const outcome = await api()
      .setupEnsureGateway()
      .then(
        () => onStarted,
        (failure) => () => {
          setError(ipcErrorMessage(failure));
          setPhase("failed");
        },
      );
    isRunning.current = false;
    if (isShown.current) outcome();
  }, [onStarted]);

  useEffect(() => {
    let isCurrent = true;
    isShown.current = true;
    api()
      .hqKeychainItemExists()
      .catch(() => true)
      .then((itemExists) => {
        if (!isCurrent) return;
        if (itemExists) setPhase("explain");
        else start();
      });
    return () => {
      isCurrent = false;
      isShown.current = false;
    };
  }, [start]);

  if (phase === "failed") return <HqStartFailure reason={error} onRetry={start} showQuit={false} />;
  return (
    <div className="m-auto flex w-full max-w-[460px] flex-col gap-3 text-pretty text-center text-body text-ink-muted">
      {phase !== "explain" && <HqAtNight floorsLit={0} />}
      <h1 className="font-semibold text-heading text-ink">Starting your HQ</h1>
      <p role="status">orvanta starts the HQ on this Mac. This takes a few seconds.</p>
      {phase === "explain" && (
        <>
          <p>Your Mac can show a window like this one:</p>
          <KeychainExplanation />
          <Button autoFocus look="primary" size="large" className="mt-2" onClick={start}>
            Start my HQ
          </Button>
        </>
      )}
    </div>
  );
}
