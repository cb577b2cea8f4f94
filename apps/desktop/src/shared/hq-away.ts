import { KnownFailure } from "./known-failure.ts";

export const HQ_UNREACHABLE = "HQ is not reachable. Check that HQ runs, then try again.";
export const HQ_OFFLINE = "HQ offline — cached conversations are read-only";
export const HQ_AWAY = "HQ offline. What you write goes out when it is back.";

export const hqOffline = (): KnownFailure => new KnownFailure(HQ_OFFLINE, "hqUnreachable");
