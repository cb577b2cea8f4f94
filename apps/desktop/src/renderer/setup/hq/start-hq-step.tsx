import { useEffect, useEffectEvent, useState } from "react";
import { isAbsence } from "../../../shared/failure-kinds.ts";
import { useHqReturn } from "../../asking/hq-return.ts";
import { type Failure, failureOf } from "../../asking/ipc-error.ts";
import { useIsShown } from "../../asking/use-is-shown.ts";
import { useRead } from "../../asking/use-read.ts";
import { KeychainExplanation } from "../../connection/keychain-explanation.tsx";
import { api } from "../../lib/api.ts";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { Screen, ScreenHeading } from "../../ui/screen.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { HqStartFailure } from "../hq-start-failure.tsx";
import { Explanation } from "./explanation.tsx";

const readItemExists = () => api.hqKeychainItemExists().catch(() => true);

/** The later steps talk to an HQ that exists already, so it has to run first. */
export function StartHqStep(props: { onStarted: () => void; onEditConnection: () => void }) {
  const { onStarted, onEditConnection } = props;
  const { value: itemExists } = useRead(readItemExists);
  const [isBegun, setBegun] = useState(false);
  const [failure, setFailure] = useState<Failure | null>(null);
  const isShown = useIsShown();
  const start = async () => {
    setBegun(true);
    setFailure(null);
    try {
      await api.setupEnsureGateway();
      if (isShown()) onStarted();
    } catch (error) {
      setFailure(failureOf(error));
    }
  };
  // An HQ that was slow to answer may be there by now.
  useHqReturn(isAbsence(failure?.kind), start);
  const startUnasked = useEffectEvent(start);
  useEffect(() => {
    if (itemExists === false) startUnasked();
  }, [itemExists]);

  if (failure !== null) {
    return (
      <HqStartFailure
        failure={failure}
        onRetry={start}
        onEditConnection={onEditConnection}
        showQuit={false}
      />
    );
  }
  if (itemExists && !isBegun) {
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
