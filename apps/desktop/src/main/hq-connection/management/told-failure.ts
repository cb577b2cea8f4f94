import { ChatTransportError } from "../../../shared/chat-errors.ts";
import {
  type FailureKind,
  isAbsence,
  isFailureKind,
  type ToldFailure,
} from "../../../shared/failure-kinds.ts";
import { HQ_UNREACHABLE } from "../../../shared/hq-away.ts";
import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { ControlPlaneError, GatewayHttpError, KeychainTimeoutError } from "../../lib/failures.ts";

/** One sentence, its kind and the HQ's record are all of an error that reaches a page. */
export const toldFailure = (error: unknown): ToldFailure => ({
  message: failureSentence(error),
  kind: failureKind(error),
  apiError: (error as { readonly apiError?: MobileApiError } | undefined)?.apiError,
});

/** What the pages can know of a failure besides its sentence. */
export function failureKind(error: unknown): FailureKind | undefined {
  if (error instanceof GatewayHttpError) return refusalKind(error);
  if (error instanceof ControlPlaneError && error.status === 401) return "signedOut";
  if (error instanceof ChatTransportError) {
    return error.kind === "repair_required" ? "hqKeyRefused" : undefined;
  }
  const kind = error instanceof Error && "kind" in error ? error.kind : undefined;
  return isFailureKind(kind) ? kind : undefined;
}

function refusalKind(refusal: GatewayHttpError): FailureKind | undefined {
  if (refusal.status === 401) return "hqKeyRefused";
  const words = wordsOfHq(refusal);
  // With words of its own an HQ refuses, whatever the status.
  if (refusal.status >= 500) return words === "" ? "hqAnswerLost" : undefined;
  // By its contract an HQ says only these in words.
  if (words.includes("comes from a plugin")) return "fromPlugin";
  if (/already (exists|registered)/i.test(words)) return "nameTaken";
  const answer = parseJson(refusal.body);
  const { reason } = isRecord(answer) && isRecord(answer.details) ? answer.details : {};
  return reason === "url_not_allowed" ? "urlNotAllowed" : undefined;
}

export const HQ_AUTHORIZATION_FAILED_MESSAGE =
  "HQ authorization failed. Reconnect this HQ to continue.";
export const HQ_UPDATE_REQUIRED_MESSAGE =
  "This HQ does not support this version of orvanta. Update the HQ, then try again.";
export const HQ_RATE_LIMIT_MESSAGE = "HQ rate limit reached. Try again shortly.";

/** The one sentence that a page shows for a failed call. The HQ's own words stay as they are. */
export function failureSentence(error: unknown): string {
  if (error instanceof GatewayHttpError) {
    // The HQ speaks of a key that the user has never seen.
    if (error.status === 401) return HQ_AUTHORIZATION_FAILED_MESSAGE;
    return wordsOfHq(error) || refusalSentence(error.status);
  }
  if (error instanceof ControlPlaneError) return accountSentence(error.status);
  if (error instanceof ChatTransportError) return chatTransportFailureMessage(error);
  if (!(error instanceof Error) || !error.message) return HQ_UNREACHABLE;
  const ofKeychain = keychainSentence(error);
  if (ofKeychain) return ofKeychain;
  if (isSystemFailure(error)) return systemSentence(error);
  return isMistake(error) ? UNEXPECTED : error.message;
}

/** The errors themselves speak the language of the chat's contract, for the log. */
function chatTransportFailureMessage({ kind, message }: ChatTransportError): string {
  switch (kind) {
    case "repair_required":
      return HQ_AUTHORIZATION_FAILED_MESSAGE;
    case "rate_limited":
      return HQ_RATE_LIMIT_MESSAGE;
    case "update_required":
      return HQ_UPDATE_REQUIRED_MESSAGE;
    case "server":
      return message;
  }
}

/** The system's keychain tells its failures only in words, which name parts of the system. */
export function keychainSentence(error: unknown): string | null {
  if (error instanceof KeychainTimeoutError) return "Your Mac did not answer the keychain request.";
  const message = errorMessage(error);
  // GNOME makes it at a user's very first login, and finds it from the second on. Only the path tells:
  // the words around it may be in the user's language, and a longer one is that of an entry.
  if (/DBus error: .*\/collection\/login\b(?!\/)/.test(message)) {
    return "This computer's keyring is ready after your next login. Log out and in again, then try again.";
  }
  if (/DBus error|no secret service/i.test(message)) {
    return "This computer has no keychain that orvanta can reach. Start one, such as GNOME Keyring or KWallet, then try again.";
  }
  // On a desktop put together by hand nobody may have made one.
  if (message.includes("Secret Service: no result found")) {
    return "This computer's keychain has no keyring that orvanta can use. Open or create one, for example with Seahorse or KWalletManager, then try again.";
  }
  // As after two keychains were merged.
  if (message.startsWith("Entry is matched by ")) {
    return "This computer's keychain has an entry of orvanta twice. Delete the older one, then try again.";
  }
  if (message.includes("Couldn't access platform storage")) {
    return "The keychain is locked. Unlock it, then try again.";
  }
  // On a Mac, what is left is mostly a "Deny" in the system's window.
  if (message.includes("Platform failure: ")) {
    return "This computer did not let orvanta use its keychain. Try again, and allow access.";
  }
  return null;
}

/** Somebody was asked to let orvanta in, and didn't. */
export const isKeychainRefusal = (error: unknown): boolean =>
  /Couldn't access platform storage(?!.*no result found)|Platform failure: (?!DBus error)/.test(
    errorMessage(error),
  );

const UNEXPECTED = "That did not work. Try again. If it fails again, restart orvanta.";

const SYSTEM_SENTENCES: Readonly<Record<string, string>> = {
  ENOSPC: "The disk is full. Free some space.",
  EDQUOT: "The disk is full. Free some space.",
  EROFS: "The folder can't be written to.",
  ENOENT: "The file or folder no longer exists.",
};

function systemSentence({ code, path }: SystemFailure): string {
  if (code === "EACCES" || code === "EPERM") {
    return `orvanta is not allowed to use ${path ?? "a file or folder"}. Check its permissions.`;
  }
  return SYSTEM_SENTENCES[code] ?? UNEXPECTED;
}

type SystemFailure = Error & { readonly code: string; readonly path?: string };

/** A failed call of the system, whose text is for developers. */
const isSystemFailure = (error: Error): error is SystemFailure =>
  "syscall" in error && "code" in error && typeof error.code === "string";

const isMistake = (error: Error): boolean =>
  error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError;

/** Whether an HQ never took or refused the request, so that another try may tell more. */
export const isUnheard = (error: unknown): boolean =>
  isAnswerLost(error) || isAbsence(failureKind(error));

/** Whether an HQ may have done what was asked. */
export const isAnswerLost = (error: unknown): boolean => failureKind(error) === "hqAnswerLost";

/** A source with several skills is the one refusal whose whole answer the page needs. */
function wordsOfHq({ status, body }: GatewayHttpError): string {
  const answer = parseJson(body);
  if (!isRecord(answer)) return status < 500 && SHORT_TEXT.test(body) ? body.trim() : "";
  if (answer.code === "multiple_skills") return body;
  const said = isRecord(answer.error) ? answer.error.message : answer.error;
  return typeof said === "string" ? said.trim() : "";
}

/** Not the page of a relay or of a network's sign-in. */
const SHORT_TEXT = /^[^<>{}[\]"\n]{1,200}\n?$/;

function accountSentence(status: number): string {
  if (status === 401) return HQ_CREATION_FAILURE.signedOut;
  return status >= 500
    ? "Your orvanta account could not do this now. Try again."
    : `Your orvanta account refused the request (${status}).`;
}

const refusalSentence = (status: number): string =>
  status >= 500 ? "HQ could not do this now. Try again." : `HQ refused the request (${status}).`;
