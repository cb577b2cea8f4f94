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
import type { HqChoice } from "./hq-choice.ts";
import { normalizeGatewayRelayInput, type RemoteHq } from "./relay-input.ts";
import type { RemoteHqs } from "./remote-hqs.ts";

export interface RemoteHqDeps {
  check(hq: RemoteHq): Promise<VerifiedHq>;
}

/** Stores nothing, and never fails. */
export async function testGatewayRelayConnection(
  input: GatewayRelayInput,
  deps: RemoteHqDeps,
): Promise<GatewayRelayTest> {
  try {
    const hq = normalizeGatewayRelayInput(input);
    await deps.check(hq).catch(failWithCheckSentence);
    return { ok: true, status: { profile: hq.profile, hasRemoteSecrets: true, health: "healthy" } };
  } catch (error) {
    return { ok: false, message: errorMessage(error) || "Connection details invalid" };
  }
}

/** Null when another choice was made meanwhile. */
export const saveGatewayRelayConnection = (
  input: GatewayRelayInput,
  deps: RemoteHqDeps & Pick<HqChoice, "choose"> & Pick<RemoteHqs, "keep">,
): Promise<GatewayConnectionStatus | null> =>
  deps.choose(async () => deps.keep(await verifiedHq(normalizeGatewayRelayInput(input), deps)));

/** The same HQ with what it says of itself; fails with the sentence to show. */
export async function verifiedHq(
  hq: RemoteHq,
  { check }: RemoteHqDeps,
  unreachable?: string,
): Promise<RemoteHq> {
  const { identity, apiVersion, capabilities } = await check(hq).catch((error: unknown) =>
    failWithCheckSentence(error, unreachable),
  );
  const { gatewayId } = identity;
  return { ...hq, profile: { ...hq.profile, gatewayId, apiVersion, capabilities } };
}

export function failWithCheckSentence(error: unknown, unreachable?: string): never {
  throw new Error(remoteGatewayCheckFailureMessage(error, unreachable));
}
