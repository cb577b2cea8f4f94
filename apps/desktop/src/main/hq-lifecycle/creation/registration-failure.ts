/*
 * Turns whatever a registration threw into the error that the user is shown. Steps run through
 * asLocalHqStep are marked on failure, so that describeRegistrationError can tell them from
 * failures at the account and hand their original cause to describeHqStartError. A KnownFailure
 * passes as it is, and what is left gets a kind from the status of a ControlPlaneError or from
 * certificate codes among the causes, with "registerFailed" where nothing fits.
 */
import type { CreationFailureKind } from "../../../shared/failure-kinds.ts";
import { creationFailure, KnownFailure } from "../../../shared/known-failure.ts";
import { errorMessage, withCauses } from "../../lib/error-message.ts";
import { ControlPlaneError } from "../../lib/failures.ts";
import { errorCode } from "../../lib/files.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";

/** A registration that failed on this computer, and not at the account. */
class LocalHqError extends Error {}

export async function asLocalHqStep<T>(step: () => Promise<T>): Promise<T> {
  try {
    return await step();
  } catch (error) {
    // The original error must stay as the cause, since describeRegistrationError reads that and
    // drops this wrapper.
    throw new LocalHqError(errorMessage(error), { cause: error });
  }
}

/** Why the registration failed, as the user reads it. */
export function describeRegistrationError(error: unknown, otherActiveHqs: number): Error {
  // Tested first: even a KnownFailure thrown inside a local step arrives wrapped, and so is
  // described as a start error.
  if (error instanceof LocalHqError) return describeHqStartError(error.cause);
  if (error instanceof KnownFailure) return error;
  return creationFailure(kindOf(error, otherActiveHqs), { cause: error });
}

function kindOf(error: unknown, otherActiveHqs: number): CreationFailureKind {
  if (error instanceof ControlPlaneError) return refusalKind(error, otherActiveHqs);
  // A failed request hides its reason in the causes.
  const codes = withCauses(error)
    .slice(0, 5)
    .flatMap((one) => errorCode(one) ?? []);
  // A date code wins when the causes hold both kinds.
  if (codes.some((code) => CERTIFICATE_DATE_CODES.has(code))) return "clockWrong";
  return codes.some((code) => CERTIFICATE_TRUST_CODES.has(code))
    ? "certificateBlocked"
    : "registerFailed";
}

function refusalKind(
  { status, reason }: ControlPlaneError,
  otherActiveHqs: number,
): CreationFailureKind {
  switch (status) {
    case 409:
      return "idTaken";
    case 401:
      return "signedOut";
    case 429:
      return "tooManyRequests";
    case 403:
      if (reason === "approval_denied") return "approvalDenied";
      // With otherActiveHqs at 1 this gives "trustedDeviceRequired", at 0 "needsSupport". A 403
      // with another reason leaves the switch and ends as "registerFailed".
      if (reason === "trusted_device_required") {
        return otherActiveHqs > 0 ? "trustedDeviceRequired" : "needsSupport";
      }
  }
  return "registerFailed";
}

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
