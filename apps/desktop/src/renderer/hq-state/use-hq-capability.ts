import { useEffect } from "react";
import type { HqCapability } from "../../shared/capabilities.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { reuse } from "../lib/reuse.ts";

interface ProfileStore {
  readonly profile: GatewayConnectionProfile | null;
  /** Each call asks the HQ itself, so calls of the same moment share one. */
  read(): Promise<void>;
}

/** Kept between screens: at its next opening a screen shows at once what the HQ can do. */
const useProfile = createHqStore<ProfileStore>((set, get) => {
  const latest = createLatest();
  let isAsked = false;
  return {
    profile: null,
    async read() {
      if (isAsked) return;
      isAsked = true;
      setTimeout(() => {
        isAsked = false;
      });
      const reading = latest.begin();
      const answer = await api.gatewayConnectionGet().catch(() => null);
      if (answer && reading.isNews()) set({ profile: reuse(get().profile, answer.profile) });
    },
  };
});

/** Of the connected HQ; null until it is known. */
function useHqProfile(): GatewayConnectionProfile | null {
  useEffect(() => {
    const read = () => void useProfile.getState().read();
    read();
    return api.gatewayOnStatus(read);
  }, []);
  return useProfile(({ profile }) => profile);
}

/** Whether the connected HQ offers something that an older one may not. */
export const useHqCapability = (capability: HqCapability): boolean =>
  useHqProfile()?.capabilities?.includes(capability) ?? false;

/** Whether the HQ's folders are this computer's. False until that is known. */
export const useIsLocalHq = (): boolean => useHqProfile()?.mode === "local";

/** False until that is known, too. */
export const useIsRemoteHq = (): boolean => useHqProfile()?.mode === "relay";

/** Whether a browser sign-in can finish on this computer; null until that is known. */
export function useSignsInHere(): boolean | null {
  const profile = useHqProfile();
  return profile && profile.mode === "local";
}

/** Names the computer on which the HQ keeps its files and runs its programs; `here` is this one. */
export const useHqComputer = (here: string): string =>
  useIsRemoteHq() ? "your HQ's computer" : here;
