import type { GatewayConnectionStatus } from "../../../shared/hq.ts";
import { parseJson } from "../../../shared/json.ts";
import { api } from "../../lib/bridge.ts";

/** The HQ in which a new agent would land. */
export interface CreationTarget {
  /** The same text only for the same sign-in, HQ and way to it. */
  readonly scope: string;
  readonly label: string;
  readonly health: GatewayConnectionStatus["health"];
}

export const NO_HQ_IDENTITY = "Reconnect this HQ to confirm its identity";

export async function readCreationTarget(account: string): Promise<CreationTarget> {
  const { profile, health } = await api().gatewayConnectionGet();
  const { mode, name, managementBaseUrl = "", chatBaseUrl = "" } = profile;
  const isLocal = mode === "local";
  const hqId = isLocal ? (await api().controlPlaneStatus()).hqId : profile.gatewayId;
  if (!hqId) throw new Error(NO_HQ_IDENTITY);
  return {
    scope: JSON.stringify([account, hqId, mode, managementBaseUrl, chatBaseUrl]),
    label: name || (isLocal ? "This HQ" : hqId),
    health,
  };
}

/** The account text that a scope begins with. */
export function accountOfScope(scope: string | null): string | null {
  const parts = parseJson(scope);
  return Array.isArray(parts) && typeof parts[0] === "string" ? parts[0] : null;
}
