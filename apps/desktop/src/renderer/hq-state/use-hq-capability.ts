import { useEffect } from "react";
import type { HqCapability } from "../../shared/capabilities.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import { api } from "../lib/bridge.ts";
import { createHqStore, onHqSwitch } from "./hq-store.ts";

type Trait = HqCapability | "local" | "relay";

/** It outlives the screens: one that opens again doesn't hide for a moment what the HQ can do. */
const useProfile = createHqStore<{ readonly profile?: GatewayConnectionProfile }>(() => ({}));
const latest = createLatest();
onHqSwitch(() => {
  latest.outdate();
  asked = undefined;
});

/** Whether the connected HQ offers something that an older one may not. */
export const useHqCapability = (capability: HqCapability): boolean => useTrait(capability);

/** Whether the HQ's folders are this computer's. False until that is known. */
export const useIsLocalHq = (): boolean => useTrait("local");

/** False until that is known, too. */
export const useIsRemoteHq = (): boolean => useTrait("relay");

/** Names the computer on which the HQ keeps its files and runs its programs; `here` is this one. */
export const useHqComputer = (here: string): string =>
  useIsRemoteHq() ? "your HQ's computer" : here;

const hasTrait = ({ mode, capabilities }: GatewayConnectionProfile, trait: Trait): boolean =>
  trait === "local" || trait === "relay"
    ? mode === trait
    : (capabilities?.includes(trait) ?? false);

let asked: Promise<GatewayConnectionProfile> | undefined;

/** For every answer the HQ itself is asked how it is: those who want it in one moment share it. */
export function readConnectionProfile(): Promise<GatewayConnectionProfile> {
  if (!asked) {
    asked = api()
      .gatewayConnectionGet()
      .then(({ profile }) => profile);
    setTimeout(() => {
      asked = undefined;
    });
  }
  return asked;
}

async function readAgain(): Promise<void> {
  const reading = latest.begin();
  const profile = await readConnectionProfile().catch(() => null);
  if (profile && reading.isNews()) useProfile.setState({ profile });
}

function useTrait(trait: Trait): boolean {
  useEffect(() => {
    readAgain();
    return api().gatewayOnStatus(readAgain);
  }, []);
  return useProfile(({ profile }) => profile !== undefined && hasTrait(profile, trait));
}
