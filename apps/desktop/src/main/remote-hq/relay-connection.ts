import type {
  GatewayConnectionStatus,
  GatewayRelayInput,
  GatewayRelayTest,
} from "../../shared/hq.ts";
import {
  remoteGatewayCheckFailureMessage,
  type VerifiedHq,
} from "../hq-connection/active-hq/hq-check.ts";
import { errorMessage } from "../lib/error-message.ts";
import { normalizeGatewayRelayInput, type RemoteHq } from "./relay-input.ts";

export interface RemoteHqDeps {
  now(): string;
  check(hq: RemoteHq): Promise<VerifiedHq>;
  /** Stores it and makes it the active HQ. */
  switchTo(hq: RemoteHq): Promise<GatewayConnectionStatus>;
}

/** Stores nothing, and never fails. */
export async function testGatewayRelayConnection(
  input: GatewayRelayInput,
  deps: Omit<RemoteHqDeps, "switchTo">,
): Promise<GatewayRelayTest> {
  try {
    const hq = normalizeGatewayRelayInput(input, deps.now());
    await deps.check(hq).catch(failWithCheckSentence);
    return { ok: true, status: { profile: hq.profile, hasRemoteSecrets: true, health: "healthy" } };
  } catch (error) {
    return { ok: false, message: errorMessage(error) || "Connection details invalid" };
  }
}

export async function saveGatewayRelayConnection(
  input: GatewayRelayInput,
  deps: RemoteHqDeps,
): Promise<GatewayConnectionStatus> {
  const hq = normalizeGatewayRelayInput(input, deps.now());
  return deps.switchTo(asVerified(hq, await deps.check(hq).catch(failWithCheckSentence)));
}

export const asVerified = (
  { profile, secrets }: RemoteHq,
  { identity, apiVersion, capabilities }: VerifiedHq,
): RemoteHq => ({
  profile: { ...profile, gatewayId: identity.gatewayId, apiVersion, capabilities },
  secrets,
});

export function failWithCheckSentence(error: unknown): never {
  throw new Error(remoteGatewayCheckFailureMessage(error));
}
