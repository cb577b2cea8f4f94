import { useLayoutEffect } from "react";
import { api } from "../lib/bridge.ts";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;

/** The SDK's own instance, which its provider puts on the window before it loads it. */
interface LoadingSdk {
  readonly session?: object | null;
  readonly client?: {
    readonly lastActiveSessionId: string | null;
    readonly signedInSessions: readonly { readonly id: string }[];
  };
  setActive(choice: { session: string }): Promise<void>;
  /** Asked when the service can't be reached at the start. Without it the SDK would never load. */
  __internal_getCachedResources?: () => Promise<{ client: null; environment: null }>;
  __internal_reloadInitialResources(): Promise<void>;
}

/**
 * Lets the page start without the account service, as signed out, and brings the session back as
 * soon as the service answers. It stands inside the SDK's provider.
 */
export function AccountRecovery() {
  useLayoutEffect(() => {
    const sdk: LoadingSdk = Reflect.get(window, "Clerk");
    let stop = () => {};
    sdk.__internal_getCachedResources = async () => {
      stop = keepTrying(() => loadAgain(sdk));
      return { client: null, environment: null };
    };
    return () => stop();
  }, []);
  return null;
}

async function loadAgain(sdk: LoadingSdk): Promise<void> {
  await sdk.__internal_reloadInitialResources();
  // By itself the SDK takes up a session only at its first load.
  const session = sdk.client?.lastActiveSessionId ?? sdk.client?.signedInSessions[0]?.id;
  if (session && !sdk.session) await sdk.setActive({ session });
}

/** After growing pauses, and at once when the network is back or the computer wakes up. */
function keepTrying(work: () => Promise<void>): () => void {
  let pause = FIRST_PAUSE_MS;
  let timer = setTimeout(attempt, pause);
  let isStopped = false;
  const stopHearingWakeUps = api().onChatReconnectNow(attempt);
  window.addEventListener("online", attempt);

  function attempt(): void {
    clearTimeout(timer);
    work().then(stop, () => {
      if (isStopped) return;
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
      clearTimeout(timer);
      timer = setTimeout(attempt, pause);
    });
  }

  function stop(): void {
    isStopped = true;
    clearTimeout(timer);
    stopHearingWakeUps();
    window.removeEventListener("online", attempt);
  }
  return stop;
}
