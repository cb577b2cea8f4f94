import { useEffect, useEffectEvent, useState } from "react";
import { useHqReturn } from "../../asking/hq-return.ts";
import { isBroken } from "../../hq-state/connectors-store.ts";
import { api } from "../../lib/api.ts";

const CHECK_MS = 2000;
const DEADLINE_MS = 300_000;

const STOPPED = {
  incomplete:
    "Authorization did not complete. Check again after completing sign-in, or close this dialog.",
  unchecked: "Could not check authorization. Check your HQ connection, then check again.",
  late: "Authorization check timed out. Complete sign-in, then check again, or close this dialog.",
};

interface Attempt {
  readonly name: string;
  readonly authUrl: string;
  readonly polling: boolean;
  /** Why it stopped checking. Its link stays on screen. */
  readonly error: string | null;
}

/** Asks the HQ about one connector until the user has signed in to it in the browser. */
export function useConnectorAuthorization(onConnected: () => void, onTerminal: () => void) {
  const [attempt, setAttempt] = useState<Attempt | null>(null);
  const connected = useEffectEvent(onConnected);
  const ended = useEffectEvent(onTerminal);

  useEffect(() => {
    if (!attempt?.polling) return;
    let isCurrent = true;
    const halt = (error: string) => {
      isCurrent = false;
      setAttempt({ ...attempt, polling: false, error });
    };

    const check = async () => {
      const record = await api.mcpGetConnector(attempt.name).catch(() => null);
      if (!isCurrent) return;
      if (!record) halt(STOPPED.unchecked);
      else if (record.status === "connected") {
        setAttempt(null);
        connected();
      } else if (isBroken(record)) {
        halt(record.error || STOPPED.incomplete);
        ended();
      } else if (record.authUrl && record.authUrl !== attempt.authUrl) {
        // An HQ that has begun anew has a new address for it, and the old one leads nowhere.
        setAttempt({ ...attempt, authUrl: record.authUrl });
      } else next = setTimeout(check, CHECK_MS);
    };

    let next = setTimeout(check, CHECK_MS);
    const deadline = setTimeout(() => halt(STOPPED.late), DEADLINE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(next);
      clearTimeout(deadline);
    };
  }, [attempt]);

  const setPolling = (polling: boolean) =>
    setAttempt((current) => current && { ...current, polling, error: null });
  // The user may be signing in meanwhile, and reads nothing here.
  useHqReturn(Boolean(attempt?.error), () => setPolling(true));

  return {
    attempt,
    start: (name: string, authUrl: string) =>
      setAttempt({ name, authUrl, polling: true, error: null }),
    stop: () => setAttempt(null),
    pause: () => setPolling(false),
    retry: () => setPolling(true),
  };
}
