import { useEffect, useEffectEvent, useState } from "react";
import { ipcErrorMessage } from "../../../asking/ipc-error.ts";
import { api } from "../../../lib/api.ts";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { Spinner } from "../../../ui/spinner.tsx";

interface PairingCodeProps {
  pairingId: string;
  onLinked: () => void;
}

/** Pairs while it is shown. The main process ends a pairing when the next begins or the page is left. */
export function PairingCode(props: PairingCodeProps) {
  const [attempt, setAttempt] = useState(0);
  return (
    <div className="grid min-h-56 place-items-center">
      <PairingAttempt key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />
    </div>
  );
}

function PairingAttempt({
  pairingId,
  onLinked,
  onRetry,
}: PairingCodeProps & { onRetry: () => void }) {
  const [picture, setPicture] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const tellLinked = useEffectEvent(onLinked);

  useEffect(() => {
    let isCurrent = true;
    const stopListening = api.whatsappOnQr((_id, address) => setPicture(address));
    api
      .whatsappStartPairing(pairingId)
      .then(() => isCurrent && tellLinked())
      .catch((failure: unknown) => isCurrent && setError(ipcErrorMessage(failure)));
    return () => {
      isCurrent = false;
      stopListening();
    };
  }, [pairingId]);

  if (error !== null) return <ReadFailure onRetry={onRetry}>{error}</ReadFailure>;
  if (picture === null) {
    return (
      <p role="status" className="flex items-center gap-2">
        <Spinner />
        Generating QR code…
      </p>
    );
  }
  return (
    <img
      src={picture}
      width={224}
      height={224}
      alt="WhatsApp QR Code"
      className="rounded-control [image-rendering:pixelated]"
    />
  );
}
