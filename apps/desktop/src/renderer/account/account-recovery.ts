import { useLayoutEffect } from "react";
import { create } from "zustand";
import { singleFlight } from "../../shared/single-flight.ts";
import { api } from "../lib/api.ts";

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

/** Exists while the SDK runs without what it should have loaded at the start. */
const useLateLoad = create<{ readonly loadNow?: (() => Promise<void>) | undefined }>(() => ({}));

/**
 * Makes up for that load at once, or answers nothing when none is missing. A sign-in has to wait for
 * it: the service hands a new client to every call that names none, and the SDK keeps the last one.
 */
export const finishLateLoad = (): Promise<void> | undefined => useLateLoad.getState().loadNow?.();

export const ACCOUNT_AWAY = "orvanta cannot reach your account now. It tries again by itself.";

/** Whether nobody can tell yet who is signed in: until then everything works as signed out. */
export const useIsAccountAway = (): boolean => useLateLoad(({ loadNow }) => loadNow !== undefined);

/**
 * Lets the page start without the account service, as signed out, and brings the session back as
 * soon as the service answers. It stands inside the SDK's provider.
 */
export function AccountRecovery() {
  useLayoutEffect(() => {
    const sdk: LoadingSdk = Reflect.get(window, "Clerk");
    let stop = () => {};
    const loadLate = () => {
      stop();
      const loadNow = singleFlight(async () => {
        await loadAgain(sdk);
        stop();
      });
      useLateLoad.setState({ loadNow });
      const stopTrying = keepTrying(loadNow);
      stop = () => {
        useLateLoad.setState({ loadNow: undefined });
        stopTrying();
      };
    };
    sdk.__internal_getCachedResources = async () => {
      loadLate();
      return { client: null, environment: null };
    };
    const stopHearingStatus = api.gatewayOnStatus((status) => {
      // The HQ's keys could be read, so the keychain is open.
      if (status !== "healthy" || !sdk.client) return;
      api
        .accountKeychainOpened(!!sdk.session)
        .then((isKeptBack) => isKeptBack && loadLate())
        .catch(() => {});
    });
    return () => {
      stopHearingStatus();
      stop();
    };
  }, []);
  return null;
}

async function loadAgain(sdk: LoadingSdk): Promise<void> {
  await sdk.__internal_reloadInitialResources();
  // By itself the SDK takes up a session only at its first load.
  const session = sdk.client?.lastActiveSessionId ?? sdk.client?.signedInSessions[0]?.id;
  if (session && !sdk.session) await sdk.setActive({ session });
}

/** Until it is stopped: after growing pauses, and at once when the network is back or at wake-up. */
function keepTrying(work: () => Promise<void>): () => void {
  let pause = FIRST_PAUSE_MS;
  let timer = setTimeout(attempt, pause);
  let isStopped = false;
  const stopHearingWakeUps = api.onChatReconnectNow(attempt);
  window.addEventListener("online", attempt);

  function attempt(): void {
    clearTimeout(timer);
    work().catch(() => {
      if (isStopped) return;
      pause = Math.min(pause * 2, LONGEST_PAUSE_MS);
      clearTimeout(timer);
      timer = setTimeout(attempt, pause);
    });
  }

  return () => {
    isStopped = true;
    clearTimeout(timer);
    stopHearingWakeUps();
    window.removeEventListener("online", attempt);
  };
}
