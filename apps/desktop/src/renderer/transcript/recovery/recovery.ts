/*
 * Decides what a provider failure says to the user and which single action it offers.
 * `recoveryFor` first lets `afterRenewal` refine an expired sign-in by the outcome of its renewal,
 * then maps the category to a sentence, an optional body and an action. `actionHandler` turns that
 * action into a click handler, while the smaller helpers word the saved-message ending, the
 * outdated service and the key check. The functions hold no state, so the same failure gives the
 * same words.
 */
import type { ProviderFailure } from "../../../shared/chat-frames.ts";
import type { KeyCheck } from "../../providers/key-checks.ts";
import { providerName } from "../../providers/provider-labels.ts";

export const ACTION_LABELS = {
  connect: "Connect provider",
  sign_in: "Sign in again",
  try_again: "Try again",
  replace_key: "Replace API key",
  review_access: "Review access",
  check_updates: "Check for updates",
  review_usage: "Review usage",
};

/**
 * Taken from the labels' keys, so an action can't exist without a label for its button.
 */
export type RecoveryAction = keyof typeof ACTION_LABELS;

/** What went wrong in the user's words, and the one thing that helps. */
export interface ProviderRecovery {
  readonly sentence: string;
  readonly body?: string;
  /**
   * Null means that no repair is known; the card may then offer a plain retry and shows the
   * error's details openly.
   */
  readonly action: RecoveryAction | null;
}

/** How it stands with sending a failed run's message again. */
export interface FailedTurnRecovery {
  /** The user has saved a key or signed in since. */
  readonly repaired: boolean;
  /** No message of the user's began the run, but a routine, a goal or another agent. */
  readonly isUnasked: boolean;
  /** The HQ found it unsafe to send again. */
  readonly retryRefused: boolean;
  readonly retryFailed: boolean;
  readonly keyCheck: KeyCheck | undefined;
  /**
   * Undefined when the message can't be sent again, and the cards then draw no retry button.
   */
  readonly onRetry: (() => void) | undefined;
}

/** Repairs a failure; without one it leads to the page of all providers. */
export type OpenProviders = (failure?: ProviderFailure & { readonly runId?: string }) => void;

/**
 * Every field but the category may be missing, so a card without a recorded failure can still be
 * worded. The category is a plain string, which lets in values that the switch below doesn't know.
 */
interface NamedFailure extends Partial<ProviderFailure> {
  readonly category: string;
  readonly providerLabel?: string | undefined;
  readonly modelLabel?: string | undefined;
  readonly isUnasked?: boolean;
}

export function recoveryFor(failure: NamedFailure): ProviderRecovery {
  const name = failure.providerLabel || providerName(failure.provider);
  // The label comes first, then the model's id without surrounding blanks. An id of blanks only
  // ends as "this model".
  const model = failure.modelLabel || failure.model?.trim() || "this model";
  const { isUnasked = false } = failure;
  // Switches on the refined category: "oauth_expired" with a refresh state of "failed_temporary"
  // arrives as "oauth_renewal_failed" and offers "Try again" instead of "Sign in again".
  switch (afterRenewal(failure)) {
    case "missing_credential":
      return {
        sentence: `Connect ${name ?? "a provider"} ${isUnasked ? "so that this can run" : "to send this message"}.`,
        action: "connect",
      };
    case "oauth_expired":
      return { sentence: `Your ${name ?? "provider"} sign-in expired.`, action: "sign_in" };
    case "oauth_renewal_failed":
      return {
        sentence: withMessage(`We couldn't renew your ${name ?? "provider"} sign-in.`, isUnasked),
        body: "This is often a short network problem. Your sign-in is kept.",
        action: "try_again",
      };
    case "oauth_revoked":
      return { sentence: `Your ${name ?? "provider"} sign-in needs attention.`, action: "sign_in" };
    case "invalid_key":
      return {
        sentence: `${name ?? "The provider"} rejected this API key.`,
        action: "replace_key",
      };
    // Both mean that the connection can't use the model, and both lead to the page of all
    // providers.
    case "permission":
    case "model_unavailable":
      return {
        sentence: `This connection does not have access to ${model}.`,
        action: "review_access",
      };
    case "client_outdated": {
      const service = outdatedService(failure.provider, failure.providerLabel);
      return {
        sentence: `Update orvanta to keep using ${service}`,
        body: `This version of orvanta is too old for ${service}. Update orvanta, then try again.`,
        action: "check_updates",
      };
    }
    case "rate_limit":
      return {
        sentence: `${name ?? "The provider"} is temporarily limiting requests.`,
        action: "try_again",
      };
    case "quota":
      return {
        sentence: "This connection has reached its provider usage limit.",
        action: "review_usage",
      };
    case "network":
      return {
        sentence: withMessage(`We couldn't reach ${name ?? "the provider"}.`, isUnasked),
        action: "try_again",
      };
    // No action here: the sentence itself asks for the message again, unless the run was unasked
    // and the user has no message to send.
    case "run_refused":
      return {
        sentence: `This reply did not start.${isUnasked ? "" : " Send your message again."}`,
        action: null,
      };
    // Also catches categories that this switch has no case for, so each failure gets a sentence.
    default:
      return { sentence: withMessage("This reply failed.", isUnasked), action: null };
  }
}

/**
 * An unasked run has no message of the user's, so the promise that it is saved is left out.
 */
export const withMessage = (sentence: string, isUnasked: boolean): string =>
  isUnasked ? sentence : `${sentence} Your message is saved.`;

/**
 * Uses `||` rather than `??` so that an empty label or name is passed over as well; the result is
 * never empty.
 */
export const outdatedService = (provider: string | undefined, label: string | undefined): string =>
  provider === "anthropic" ? "Claude" : label || providerName(provider) || "this provider";

export function actionHandler(
  action: RecoveryAction | null,
  onOpenProviders: OpenProviders | undefined,
  failure: Parameters<OpenProviders>[0],
): (() => void) | undefined {
  // Without a way to the providers page there is nothing to click, and the card leaves the button
  // out.
  if (!onOpenProviders) return undefined;
  switch (action) {
    // These can be put right for one provider, so the failure goes along to say which. The two
    // review actions below open the page without it.
    case "connect":
    case "sign_in":
    case "replace_key":
      return () => onOpenProviders(failure);
    case "review_access":
    case "review_usage":
      return () => onOpenProviders();
    // Retrying and checking for updates are handled by the card itself, as is a null action.
    default:
      return undefined;
  }
}

export function keyCheckLine(check: KeyCheck, provider: string): string {
  if (check === "checking") return `Checking the key with ${provider}…`;
  // A refused key would also read "not checked" here, but `useCard` treats it as a failure, so the
  // resolved view never asks for its line.
  return check.result === "accepted" ? `${provider} accepted the key.` : "Key added, not checked.";
}

/** The HQ renews an expired sign-in by itself; how that went decides what is left to do. */
function afterRenewal({ category, refresh }: NamedFailure): string {
  // Only an expired sign-in has its renewal looked at; a refresh state on another category changes
  // nothing.
  if (category !== "oauth_expired") return category;
  if (refresh?.state === "failed_temporary") return "oauth_renewal_failed";
  // With no refresh record, or a state other than these two, the sign-in stays expired and the
  // user is asked to sign in again.
  return refresh?.state === "revoked" ? "oauth_revoked" : category;
}
