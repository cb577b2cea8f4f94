import { useState } from "react";
import { api } from "../lib/bridge.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { HqStartFailure } from "./hq-start-failure.tsx";

interface GatewayFailedScreenProps {
  error?: string;
  onRecovered: () => void;
}

/** Fills the window while there is no HQ to work with. */
export function GatewayFailedScreen({ error, onRecovered }: GatewayFailedScreenProps) {
  const [retrying, setRetrying] = useState(false);
  const [newError, setNewError] = useState<string | null>(null);

  const retry = async () => {
    setRetrying(true);
    setNewError(null);
    try {
      await api().setupEnsureGateway();
      onRecovered();
    } catch (failure) {
      setNewError(ipcErrorMessage(failure));
      setRetrying(false);
    }
  };

  return (
    <main className="flex h-full items-center justify-center overflow-y-auto p-8">
      <HqStartFailure
        reason={newError ?? error ?? "Unknown reason."}
        retrying={retrying}
        onRetry={retry}
      />
    </main>
  );
}
