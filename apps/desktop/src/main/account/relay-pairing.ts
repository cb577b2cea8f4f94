import type { PairingCheck, PairingStart, RelayPairingInfo } from "../../shared/account.ts";
import { KnownFailure } from "../../shared/known-failure.ts";
import { FIRST_PHONE_PAUSED_MESSAGE } from "../../shared/phones.ts";
import { isNonemptyString } from "../../shared/records.ts";
import { failureSentence } from "../hq-connection/management/told-failure.ts";
import { ControlPlaneError } from "../lib/failures.ts";
import type { ControlPlaneClient } from "./control-plane-client.ts";

export type RelayPairing = ReturnType<typeof createRelayPairing>;

interface RelayPairingDeps {
  readonly client: Pick<ControlPlaneClient, "createPairing" | "claimPairingCredential">;
  readonly isLocalHqActive: () => Promise<boolean>;
  readonly getChatToken: () => Promise<string | null>;
  readonly getIssuedGateway: () => Promise<{ gatewayId: string; host: string } | null>;
  /** What the account calls this HQ. */
  readonly readAccountLabel: () => Promise<string | null>;
}

interface PairingInputs {
  readonly gatewayId: string;
  readonly relayHost: string;
  /** The chat bearer. The management bearer is never handed to a phone. */
  readonly mobileToken: string;
}

/** Gets a device what it needs to reach the HQ of this computer through the relay. */
export function createRelayPairing(deps: RelayPairingDeps) {
  const { client } = deps;
  return {
    async startPairing(): Promise<PairingStart> {
      const inputs = await localPairingInputs(deps);
      const label = pairingDeviceLabel(await deps.readAccountLabel());
      const mint = await client.createPairing(inputs.gatewayId, label).catch((error: unknown) => {
        throw mintFailure(error);
      });
      if (mint.kind === "pending") return mint;
      return { kind: "ready", info: relayPairingInfo(inputs, mint.pairingId, mint.credential) };
    },

    /** Asks what became of a pairing that waits for a trusted phone. */
    async claimPairing(pairingId: unknown): Promise<PairingCheck> {
      if (!isNonemptyString(pairingId)) throw new Error("A pairing id is required");
      const inputs = await localPairingInputs(deps);
      const claim = await client
        .claimPairingCredential(inputs.gatewayId, pairingId)
        .catch((error: unknown) => {
          throw new Error(`Could not check the pairing approval: ${failureSentence(error)}`, {
            cause: error,
          });
        });
      if (claim.kind !== "ready") return claim;
      return { kind: "ready", info: relayPairingInfo(inputs, pairingId, claim.credential) };
    },
  };
}

async function localPairingInputs(deps: RelayPairingDeps): Promise<PairingInputs> {
  if (!(await deps.isLocalHqActive())) {
    throw new Error("Switch to the local HQ before pairing a device");
  }
  const mobileToken = await deps.getChatToken();
  if (!mobileToken) throw new Error("HQ not running — start it before pairing a device");
  const issued = await deps.getIssuedGateway();
  if (!issued)
    throw new KnownFailure("Sign in and enroll this HQ to pair a device.", "notEnrolled");
  const { gatewayId, host } = issued;
  if (!gatewayId || !host) throw new Error("Relay pairing requires an enrolled HQ and relay host");
  return { gatewayId, relayHost: `${gatewayId}.${host}`, mobileToken };
}

const pairingDeviceLabel = (hqName: string | null): string =>
  hqName?.trim() ? `Android phone via ${hqName.trim()}` : "Android phone";

function mintFailure(error: unknown): Error {
  const isPaused =
    error instanceof ControlPlaneError &&
    error.status === 403 &&
    error.reason === "trusted_device_required";
  if (isPaused) return new KnownFailure(FIRST_PHONE_PAUSED_MESSAGE, "firstPhonePaused");
  const reason = failureSentence(error);
  return new Error(`Could not reach the relay to provision a pairing credential: ${reason}`, {
    cause: error,
  });
}

const relayPairingInfo = (
  { relayHost, mobileToken }: PairingInputs,
  pairingId: string,
  relayCredential: string,
): RelayPairingInfo => ({
  mode: "relay",
  host: relayHost,
  secure: true,
  mgmtToken: mobileToken,
  chatToken: mobileToken,
  relayCredential,
  pairingId,
});
