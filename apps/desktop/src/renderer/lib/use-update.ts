import { useEffect, useState } from "react";
import { api } from "./api.ts";

export interface Update {
  readonly version: string;
  /** Downloaded; a restart installs it. */
  readonly ready: boolean;
}

/** The main process asks first, and says what fails. */
export function restartToUpdate(): void {
  api.updateRestart().catch((failure) => console.error("Could not restart to update:", failure));
}

/** A downloaded update stays on offer, whatever a later search for updates says. */
export function useUpdate(): Update | null {
  const [update, setUpdate] = useState<Update | null>(null);

  useEffect(() => {
    const offer = (version: string) => setUpdate({ version, ready: true });
    const unlessReady = (next: Update | null) =>
      setUpdate((current) => (current?.ready ? current : next));

    api
      .updateReadyVersion()
      .then((version) => version && offer(version))
      .catch(() => {});
    const stops = [
      api.onUpdateAvailable(({ version }) => unlessReady({ version, ready: false })),
      api.onUpdateDownloaded(({ version }) => offer(version)),
      api.onUpdateFailed(() => unlessReady(null)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  return update;
}
