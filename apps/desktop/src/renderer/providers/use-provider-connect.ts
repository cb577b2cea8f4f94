import { useCallback, useEffect, useRef, useState } from "react";
import { createLatest } from "../../shared/latest.ts";
import type { ClaudeOAuthFlow, RuntimeProvider, SignInResult } from "../../shared/models.ts";
import { KEY_NAME_ERROR, providerSecretKey } from "../../shared/provider-credentials.ts";
import { forgetOnReturn } from "../asking/hq-return.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { tellLateChange } from "../asking/late-changes.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { useIsShown } from "../asking/use-is-shown.ts";
import { useToastIfLeft } from "../asking/use-refusal.ts";
import { saveCredential } from "../hq-state/credentials.ts";
import { api } from "../lib/api.ts";
import { holdHq } from "../lib/hq-store.ts";
import { type OAuthConfig, oauthConfig } from "./provider-catalog.ts";
import { refreshModels } from "./use-available-models.ts";

/** How long the page waits for a sign-in in the browser. */
const SIGN_IN_WAIT_MS = 120_000;
const KEY_NAME_PATTERN = /^[A-Za-z0-9-]+$/;

const SIGN_IN_FAILED = "Sign-in failed. Try again.";

type ConnectView =
  | { readonly name: "choose" | "browser" | "browser-timeout" }
  | { readonly name: "claude"; readonly signIn: ClaudeOAuthFlow };

type Way = "key" | "sign-in";

const CHOOSE: ConnectView = { name: "choose" };

export type ProviderConnect = ReturnType<typeof useProviderConnect>;

/**
 * Connects one provider, by key or by sign-in. What an abandoned sign-in brings changes nothing. A
 * key `isNew` that must not take the place of a stored one.
 */
export function useProviderConnect(
  provider: RuntimeProvider,
  keyName: string,
  isNew: boolean,
  onConnected?: () => void,
) {
  const [view, setView] = useState(CHOOSE);
  const [busy, setBusy] = useState<Way | null>(null);
  const [failure, setFailure] = useState<{ of: Way | "name"; text: string } | null>(null);
  const [latest] = useState(createLatest);
  const cancelBrowser = useRef<(() => Promise<void>) | null>(null);
  const sayIfLeft = useToastIfLeft();
  const isShown = useIsShown();

  const beginFlow = () => latest.begin().isLast;

  const abandon = useCallback(() => {
    latest.begin();
    cancelBrowser.current?.().catch(() => {});
    cancelBrowser.current = null;
  }, [latest]);
  useEffect(() => abandon, [abandon]);

  const fail = (of: Way | "name", text: string) => setFailure({ of, text });

  /** That the HQ is away is said of a key until it is back. */
  function keyError(thrown: unknown, fallback: string): string {
    const reason = plainError(thrown, fallback);
    forgetOnReturn(thrown, () => setFailure((now) => (now?.text === reason ? null : now)));
    return reason;
  }

  const secretKey = providerSecretKey(provider.id, keyName);
  const isStored = async () => (await api.credentialsList()).includes(secretKey);

  /** Why the key can't be kept under its name. */
  async function nameFault(): Promise<string | null> {
    const isPlain = KEY_NAME_PATTERN.test(keyName);
    if (isNew && !isPlain) return KEY_NAME_ERROR;
    if (!isNew && isPlain) return null;
    try {
      const isFound = await isStored();
      // Other clients allow more in a name, and a key of theirs must be replaceable here too.
      if (!isNew) return isFound ? null : KEY_NAME_ERROR;
      return isFound ? `${provider.label} has a key named ${keyName}. Choose another name.` : null;
    } catch (thrown) {
      return keyError(thrown, "The keys could not be read. Try again.");
    }
  }

  const tellIfLeft = (text: string | null) =>
    sayIfLeft(text && `${provider.label} key ${keyName}: ${text}`);

  async function saveKey(key: string) {
    const refuse = (of: Way | "name", text: string) => {
      fail(of, text);
      tellIfLeft(text);
    };
    const isSameHq = holdHq();
    setBusy("key");
    setFailure(null);
    tellIfLeft(null);
    try {
      const fault = await nameFault();
      if (fault && isSameHq()) return refuse("name", fault);
      const wasStored = !isNew && (await isStored().catch(() => true));
      // The key is only for the HQ for which it was typed.
      if (!isSameHq()) throw new Error("You changed to another HQ, so the key was not saved.");
      await untilKnown(saveCredential(secretKey, key, !wasStored), (reason) => fail("key", reason));
      if (!isShown()) tellLateChange();
      onConnected?.();
    } catch (thrown) {
      refuse("key", keyError(thrown, "The key was not saved. Try again."));
    } finally {
      setBusy(null);
    }
  }

  async function startSignIn() {
    const isCurrent = beginFlow();
    setBusy("sign-in");
    setFailure(null);
    const fault = await nameFault();
    if (!isCurrent()) return;
    if (fault) {
      // Only the choice has a place to say it, and another try begins elsewhere.
      setView(CHOOSE);
      setBusy(null);
      return fail("name", fault);
    }
    const browser = oauthConfig(provider.id)?.browser;
    if (browser) await signInInBrowser(browser, isCurrent);
    else await prepareClaude(isCurrent);
  }

  async function prepareClaude(isCurrent: () => boolean) {
    try {
      const signIn = await api.claudePrepareOAuth();
      if (isCurrent()) setView({ name: "claude", signIn });
    } catch (thrown) {
      if (isCurrent()) fail("sign-in", plainError(thrown, "Sign-in did not start. Try again."));
    }
    if (isCurrent()) setBusy(null);
  }

  /** Ends the Claude sign-in with the code that the user brought back. */
  async function connectClaude({ state, verifier }: ClaudeOAuthFlow, code: string) {
    const isCurrent = beginFlow();
    setBusy("sign-in");
    setFailure(null);
    const reason = await failureOf(api.claudeCompleteOAuth(keyName, code, state, verifier));
    // A user who has sent the code and left takes the provider for connected.
    tellIfLeft(reason);
    if (!isCurrent()) return tellIfStored(reason);
    setBusy(null);
    if (reason) fail("sign-in", reason);
    else onConnected?.();
  }

  async function signInInBrowser({ start, cancel }: BrowserFlow, isCurrent: () => boolean) {
    cancelBrowser.current = cancel;
    setView({ name: "browser" });
    setBusy(null);
    const timer = setTimeout(() => {
      if (!isCurrent()) return;
      abandon();
      setView({ name: "browser-timeout" });
    }, SIGN_IN_WAIT_MS);
    const reason = await failureOf(start(keyName));
    clearTimeout(timer);
    if (!isCurrent()) return tellIfStored(reason);
    cancelBrowser.current = null;
    if (!reason) return onConnected?.();
    fail("sign-in", reason);
    setView(CHOOSE);
  }

  function backToChoice() {
    abandon();
    setBusy(null);
    setFailure(null);
    setView(CHOOSE);
  }

  return { view, busy, failure, saveKey, startSignIn, connectClaude, backToChoice };
}

type BrowserFlow = NonNullable<OAuthConfig["browser"]>;

const failureOf = (signIn: Promise<SignInResult>): Promise<string | null> =>
  signIn.then(
    (result) => (result.success ? null : result.error || SIGN_IN_FAILED),
    (thrown) => plainError(thrown, SIGN_IN_FAILED),
  );

/** The HQ may have got the key of a sign-in that was abandoned too late. */
function tellIfStored(reason: string | null): void {
  if (reason !== null) return;
  tellLateChange();
  refreshModels();
}

const plainError = (thrown: unknown, fallback: string): string =>
  ipcErrorMessage(thrown, fallback).trim() || fallback;
