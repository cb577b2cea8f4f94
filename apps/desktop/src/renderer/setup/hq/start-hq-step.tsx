import { useCallback, useEffect, useRef, useState } from "react";
import { KeychainExplanation } from "../../connection/keychain-explanation.tsx";
import { api } from "../../lib/bridge.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { HqStartFailure } from "../hq-start-failure.tsx";
import { Explanation } from "./explanation.tsx";

/** The later steps talk to an HQ that exists already, so it has to run first. */
export function StartHqStep(props: { onStarted: () => void; onEditConnection: () => void }) {
  const { onStarted, onEditConnection } = props;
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

  if (phase === "failed") {
    return (
      <HqStartFailure
        reason={error}
        onRetry={start}
        onEditConnection={onEditConnection}
        showQuit={false}
      />
    );
  }
  if (phase === "explain") {
    return (
      <Explanation title={TITLE} action="Start my HQ" onStart={start}>
        <p>{LINE}</p>
        <p>Your Mac can show a window like this one:</p>
        <KeychainExplanation />
      </Explanation>
    );
  }
  return (
    <Screen>
      <HqAtNight floorsLit={0} />
      <ScreenHeading title={TITLE}>{LINE}</ScreenHeading>
      <Spinner className="mx-auto size-5" />
    </Screen>
  );
}

const TITLE = "Starting your HQ";
const LINE = "orvanta starts the HQ on this Mac. This takes a few seconds.";
