/*
 * Enrols the running HQ: its public key goes to the account, which answers with a relay identity
 * or with an approval to wait for. While it is pending, the same request is repeated until the
 * account registers the HQ, refuses it or the time runs out. The identity is saved before the chat
 * token is registered and the caller is told.
 */
import { createHash } from "node:crypto";
import { creationFailure } from "../../../shared/known-failure.ts";
import type { HqApproval, HqCreated } from "../../../shared/setup.ts";
import type {
  ControlPlaneClient,
  GatewayRegistration,
  NewGateway,
  PendingApproval,
} from "../../account/control-plane-client.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { ControlPlaneError } from "../../lib/failures.ts";
import { quietDelay } from "../../lib/timers.ts";
import type { IssuedGateway } from "../keychain/keychain-store.ts";
import { asLocalHqStep } from "./registration-failure.ts";

const HQ_APPROVAL_CHECK_MS = 3000;

export interface RegistrationDeps {
  readonly startHq: () => Promise<Pick<GatewayManagementClient, "getIdentity">>;
  readonly controlPlane: Pick<ControlPlaneClient, "createGateway">;
  readonly saveIssuedGateway: (issued: IssuedGateway) => Promise<void>;
  /** Never fails. */
  readonly registerWebChatToken: (gatewayId: string) => Promise<void>;
  readonly onRegistered: () => void;
}

export type RegisterHq = (
  hq: HqCreated,
  onApproval: (approval: HqApproval) => void,
) => Promise<void>;

/** Registers the local HQ with the account and keeps the relay identity that it gets. */
export async function enrollGateway(
  deps: RegistrationDeps,
  hq: HqCreated,
  onApproval: (approval: HqApproval) => void,
): Promise<void> {
  // Marks a failure as one of this computer, so that describeRegistrationError doesn't blame the
  // account.
  const client = await asLocalHqStep(deps.startHq);
  const { publicKey } = await client.getIdentity();
  const request = { gatewayId: hq.hqId, publicKey, displayName: hq.displayName };
  const answer = await deps.controlPlane.createGateway(request);
  const registration =
    answer.status === "pending"
      ? await awaitApproval(deps.controlPlane, request, answer, onApproval)
      : answer;

  const { gatewayId, subdomain, dialToken } = registration;
  // Cuts the id and its dot off: "hq.relay.test" with the id "hq" gives "relay.test". Without that
  // prefix the name is kept whole.
  const host = subdomain.startsWith(`${gatewayId}.`)
    ? subdomain.slice(gatewayId.length + 1)
    : subdomain;
  // If this fails, the account has the HQ already; the next try sends the same id and key again.
  await asLocalHqStep(() => deps.saveIssuedGateway({ gatewayId, subdomain, host, dialToken }));
  await deps.registerWebChatToken(gatewayId);
  deps.onRegistered();
}

/** The trusted phone shows the same fingerprint, so that nobody approves another computer's key. */
async function awaitApproval(
  controlPlane: RegistrationDeps["controlPlane"],
  request: NewGateway,
  first: PendingApproval,
  onApproval: (approval: HqApproval) => void,
): Promise<GatewayRegistration> {
  const { approvalId, approvalExpiresAt, fingerprint } = first;
  const ours = createHash("sha256").update(request.publicKey).digest("hex").slice(0, 16);
  if (fingerprint !== ours) throw creationFailure("fingerprintMismatch");
  onApproval({ approvalId, approvalExpiresAt, fingerprint });

  let answer: PendingApproval | GatewayRegistration = first;
  while (answer.status === "pending") {
    const timeLeft = approvalExpiresAt - Date.now();
    // Another approval id means that the one on show has lapsed. The deadline stays that of the
    // first answer.
    if (answer.approvalId !== approvalId || timeLeft <= 0) {
      throw creationFailure("approvalExpired");
    }
    // The last wait is cut to the time left: with 1000 ms to go it lasts 1000, not 3000.
    await quietDelay(Math.min(HQ_APPROVAL_CHECK_MS, timeLeft));
    answer = await controlPlane.createGateway(request).catch((error: unknown) => {
      if (error instanceof ControlPlaneError && error.status < 500) throw error;
      // Out of reach for a moment, the account keeps the phone's answer until it is asked again.
      return first;
    });
  }
  return answer;
}
