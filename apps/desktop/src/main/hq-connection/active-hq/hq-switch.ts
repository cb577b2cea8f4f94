import type { GatewayConnectionProfile } from "../../../shared/hq.ts";

type Profile = Pick<GatewayConnectionProfile, "mode" | "managementBaseUrl" | "gatewayId">;

export const isSamePlace = (a: Profile, b: Profile): boolean => placeOf(a) === placeOf(b);

/** An HQ is told by its name, and until it has given that, by where it is. */
export const isAnotherHq = (before: Profile, now: Profile): boolean =>
  before.gatewayId && now.gatewayId
    ? before.gatewayId !== now.gatewayId
    : !isSamePlace(before, now);

const placeOf = ({ mode, managementBaseUrl }: Profile) =>
  mode === "local" ? mode : managementBaseUrl;
