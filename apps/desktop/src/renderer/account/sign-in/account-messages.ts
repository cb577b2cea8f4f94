import { PRODUCT_ADDRESSES } from "../../../shared/product-addresses.ts";
import { isRecord } from "../../../shared/records.ts";

export const ACCOUNT_MESSAGES = {
  notFound: "We could not find an account for this email.",
  wrongCode: "That code is not right. Check your email and try again.",
  network: "We could not reach orvanta. Check your connection, then try again.",
  generic: "Something went wrong. Try again.",
  extraCheck: `Your account needs an extra check. Sign in on the web at ${PRODUCT_ADDRESSES.webApp} once, then try again.`,
  missingRequirements: `Your account needs more details. Sign in on the web at ${PRODUCT_ADDRESSES.webApp} once, then try again.`,
  ssoTimeout:
    "Your browser did not send a sign-in to orvanta in 3 minutes. Check that you finished the steps in the browser, then try again.",
  noBrowser:
    "No browser opened. Choose a default browser in your system's settings, or continue with your email address.",
  passwordTooShort: "This password is too short. Use more characters.",
  passwordTooLong: "This password is too long. Use a shorter password.",
  passwordLeaked:
    "This password is in a list of leaked passwords. Make a new password that you do not use on other sites.",
  passwordWeak:
    "This password is too easy to guess. Do not use common words, names or patterns such as 123.",
  passwordRules: "This password does not meet the rules. Use a different password.",
  codeResent: "We sent a new code.",
  sessionChanged: "Your sign-in changed. Try again to continue with your account.",
  noAnswer:
    "orvanta did not get an answer from the sign-in service. Check your connection, then try again.",
} as const;

/** The user, the session or the attempt changed while a sign-in was being finished. */
export class SessionChangedError extends Error {
  override readonly name = "SessionChangedError";
}

export class CallTimeoutError extends Error {
  override readonly name = "CallTimeoutError";
  constructor() {
    super("The sign-in service did not answer in time.");
  }
}

const CODE_MESSAGES = new Map<unknown, string>([
  ["form_identifier_not_found", ACCOUNT_MESSAGES.notFound],
  ["form_code_incorrect", ACCOUNT_MESSAGES.wrongCode],
  ["form_password_length_too_short", ACCOUNT_MESSAGES.passwordTooShort],
  ["form_password_size_in_bytes_exceeded", ACCOUNT_MESSAGES.passwordTooLong],
  ["form_password_pwned", ACCOUNT_MESSAGES.passwordLeaked],
  ["form_password_not_strong_enough", ACCOUNT_MESSAGES.passwordWeak],
  ["form_password_validation_failed", ACCOUNT_MESSAGES.passwordRules],
  ["clerk_offline", ACCOUNT_MESSAGES.network],
  ["network_error", ACCOUNT_MESSAGES.network],
]);

/** The SDK gave up waiting for the browser. */
export const isBrowserTimeout = (error: unknown): boolean =>
  /OAuth callback timed out/i.test(errorText(error));

/** What else fails in the SDK's call that opens the browser. */
const isBrowserMissing = (error: unknown): boolean =>
  errorText(error).includes("clerk:oauth-transport:open");

/** The SDK still waits for an earlier browser sign-in. */
export const isBrowserStillOpen = (error: unknown): boolean =>
  /OAuth flow is already pending/i.test(errorText(error));

export const errorCode = (error: unknown): unknown => detail(error, "code");

/** The sentence for whatever went wrong. The service's own words come last. */
export function humanMessage(error: unknown): string {
  if (error instanceof CallTimeoutError) return ACCOUNT_MESSAGES.noAnswer;
  if (error instanceof SessionChangedError) return ACCOUNT_MESSAGES.sessionChanged;
  const known = CODE_MESSAGES.get(errorCode(error));
  if (known) return known;
  if (isBrowserTimeout(error)) return ACCOUNT_MESSAGES.ssoTimeout;
  if (isBrowserMissing(error)) return ACCOUNT_MESSAGES.noBrowser;
  const isUnsent = error instanceof TypeError && /fetch|network/i.test(error.message);
  if (isUnsent || navigator.onLine === false) return ACCOUNT_MESSAGES.network;
  const text = detail(error, "longMessage");
  return typeof text === "string" && text !== "" ? text : ACCOUNT_MESSAGES.generic;
}

const errorText = (error: unknown): string =>
  isRecord(error) && typeof error.message === "string" ? error.message : "";

/** The service's answers hold a list of errors, whose first one counts. */
function detail(error: unknown, field: "code" | "longMessage"): unknown {
  if (!isRecord(error)) return undefined;
  const first = Array.isArray(error.errors) ? error.errors[0] : undefined;
  return (isRecord(first) ? first[field] : undefined) ?? error[field];
}
