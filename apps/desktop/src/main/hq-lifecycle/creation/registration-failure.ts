import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import { ControlPlaneError } from "../../lib/control-plane-error.ts";
import { errorMessage, withCauses } from "../../lib/error-message.ts";
import { errorCode } from "../../lib/file-errors.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";

/** A registration that failed on this computer, and not at the account. */
class LocalHqError extends Error {}

export async function asLocalHqStep<T>(step: () => Promise<T>): Promise<T> {
  try {
    return await step();
  } catch (error) {
    throw new LocalHqError(errorMessage(error), { cause: error });
  }
}

/** The sentence that the user reads when the registration failed. */
export function describeRegistrationError(error: unknown, otherActiveHqs: number): string {
  if (error instanceof LocalHqError) return describeHqStartError(error.cause);
  if (error instanceof ControlPlaneError) return describeRefusal(error, otherActiveHqs);
  const message = errorMessage(error);
  if (OWN_SENTENCES.includes(message)) return message;
  // A failed request hides its reason in the causes.
  const errorCodes = withCauses(error)
    .slice(0, 5)
    .flatMap((one) => errorCode(one) ?? []);
  if (errorCodes.some((code) => CERTIFICATE_DATE_CODES.has(code)))
    return HQ_CREATION_FAILURE.clockWrong;
  if (errorCodes.some((code) => CERTIFICATE_TRUST_CODES.has(code)))
    return HQ_CREATION_FAILURE.certificateBlocked;
  return HQ_CREATION_FAILURE.registerFailed;
}

function describeRefusal({ status, reason }: ControlPlaneError, otherActiveHqs: number): string {
  switch (status) {
    case 409:
      return HQ_CREATION_FAILURE.idTaken;
    case 401:
      return HQ_CREATION_FAILURE.signedOut;
    case 429:
      return HQ_CREATION_FAILURE.tooManyRequests;
    case 403:
      if (reason === "approval_denied") return HQ_CREATION_FAILURE.approvalDenied;
      if (reason === "trusted_device_required") {
        return otherActiveHqs > 0
          ? HQ_CREATION_FAILURE.trustedDeviceRequired
          : HQ_CREATION_FAILURE.needsSupport;
      }
  }
  return HQ_CREATION_FAILURE.registerFailed;
}

const OWN_SENTENCES: readonly string[] = [
  HQ_CREATION_FAILURE.approvalExpired,
  HQ_CREATION_FAILURE.fingerprintMismatch,
];

const CERTIFICATE_DATE_CODES = new Set(["CERT_HAS_EXPIRED", "CERT_NOT_YET_VALID"]);

const CERTIFICATE_TRUST_CODES = new Set([
  "SELF_SIGNED_CERT_IN_CHAIN",
  "DEPTH_ZERO_SELF_SIGNED_CERT",
  "UNABLE_TO_VERIFY_LEAF_SIGNATURE",
  "UNABLE_TO_GET_ISSUER_CERT_LOCALLY",
  "UNABLE_TO_GET_ISSUER_CERT",
  "CERT_UNTRUSTED",
  "ERR_TLS_CERT_ALTNAME_INVALID",
]);
