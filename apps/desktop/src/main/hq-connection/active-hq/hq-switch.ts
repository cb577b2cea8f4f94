import type { GatewayConnectionProfile } from "../../../shared/hq.ts";

type Profile = Pick<GatewayConnectionProfile, "mode" | "managementBaseUrl" | "gatewayId">;

export const isSamePlace = (a: Profile, b: Profile): boolean => placeOf(a) === placeOf(b);

/**
 * Users name the HQs that they deploy, so two in different places may well have the same id. The one
 * of this computer gets a new id when it is registered with an account.
 */
export const isAnotherHq = (before: Profile, now: Profile): boolean =>
  !isSamePlace(before, now) ||
  (now.mode !== "local" &&
    Boolean(before.gatewayId && now.gatewayId && before.gatewayId !== now.gatewayId));

/** What was meant for the last HQ must not go to this one. */
export const otherHqInUse = (): Error =>
  new Error("You changed to another HQ, so this was not done.");

/** Under it lies what is kept of an HQ elsewhere. */
export const remoteHqName = ({ managementBaseUrl, gatewayId }: Profile): string =>
  `${managementBaseUrl} ${gatewayId}`;

const placeOf = ({ mode, managementBaseUrl }: Profile) =>
  mode === "local" ? mode : managementBaseUrl;
