/*
 * Runs the connection of one provider and tells the panel which view to show, what is busy and
 * what went wrong. A key is stored with one call; a sign-in goes either through a browser flow
 * that reports back by itself or through Claude's two calls, with a pasted code between them. Each
 * sign-in call takes a new number from latestFlow and, after waiting, touches the state only if
 * that number is still the latest. Going back, a timeout and unmounting all raise the number,
 * which silences whatever is still under way.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import type { ClaudeSignIn, RuntimeProvider } from "../../../shared/models.ts";
import { KEY_NAME_ERROR, providerSecretKey } from "../../../shared/provider-credentials.ts";
import { api } from "../../lib/bridge.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { oauthConfig } from "./provider-catalog.ts";

/** How long the page waits for a sign-in in the browser. */
const SIGN_IN_WAIT_MS = 120_000;
/**
 * At least one letter, digit or hyphen and nothing else: "work-2" passes, while "my key" and an
 * empty name don't.
 */
const KEY_NAME = /^[A-Za-z0-9-]+$/;

const SIGN_IN_FAILED = "Sign-in failed. Try again.";

export type ConnectView =
  | { readonly name: "choose" | "browser" | "browser-timeout" }
  | { readonly name: "claude"; readonly signIn: ClaudeSignIn };

const CHOOSE: ConnectView = { name: "choose" };

export interface ProviderConnect {
  readonly view: ConnectView;
  /** What runs now. */
  readonly busy: "key" | "sign-in" | null;
  readonly error: string | null;
  saveKey(key: string): Promise<void>;
  startSignIn(): Promise<void>;
  /** Ends the Claude sign-in with the code that the user brought back. */
  connectClaude(signIn: ClaudeSignIn, code: string): Promise<void>;
  backToChoice(): void;
}

/** Connects one provider, by key or by sign-in. What an abandoned sign-in brings changes nothing. */
export function useProviderConnect(
  provider: RuntimeProvider,
  keyName: string,
  onConnected?: () => void,
): ProviderConnect {
  const [view, setView] = useState(CHOOSE);
  const [busy, setBusy] = useState<ProviderConnect["busy"]>(null);
  const [error, setError] = useState<string | null>(null);
  // A ref, because a flow that began in an earlier render must see the number as it is now.
  const latestFlow = useRef(0);
  const cancelBrowser = useRef<(() => Promise<void>) | null>(null);

  // Starts a flow and returns its test for still being the latest. If the first flow gets 1 and
  // the user goes back, the number becomes 2, so the first one's test gives false from then on.
  const beginFlow = () => {
    latestFlow.current += 1;
    const flow = latestFlow.current;
    return () => flow === latestFlow.current;
  };

  // Outdates the current flow and cancels a browser sign-in, if one runs. An error from the
  // cancelling is ignored, as nobody waits for it. The callback keeps its identity, so the effect
  // below cleans up on unmount and not after each render.
  const abandon = useCallback(() => {
    latestFlow.current += 1;
    cancelBrowser.current?.().catch(() => {});
    cancelBrowser.current = null;
  }, []);
  useEffect(() => abandon, [abandon]);

  const hasValidKeyName = () => {
    if (KEY_NAME.test(keyName)) return true;
    setError(KEY_NAME_ERROR);
    return false;
  };

  async function saveKey(key: string) {
    if (!hasValidKeyName()) return;
    setBusy("key");
    setError(null);
    try {
      await api().credentialsSet(providerSecretKey(provider.id, keyName), key);
      onConnected?.();
    } catch (failure) {
      setError(plainError(failure, "The key was not saved. Try again."));
    }
    setBusy(null);
  }

  async function startSignIn() {
    if (!hasValidKeyName()) return;
    setError(null);
    const browser = oauthConfig(provider.id)?.browser;
    if (browser) await signInInBrowser(browser);
    else await prepareClaude();
  }

  async function prepareClaude() {
    const isCurrent = beginFlow();
    setBusy("sign-in");
    try {
      const signIn = await api().claudePrepareOAuth();
      if (isCurrent()) setView({ name: "claude", signIn });
    } catch (failure) {
      if (isCurrent()) setError(plainError(failure, "Sign-in did not start. Try again."));
    }
    // An outdated flow must leave busy alone, since it may by now belong to a newer one.
    if (isCurrent()) setBusy(null);
  }

  async function connectClaude({ state, verifier }: ClaudeSignIn, code: string) {
    const isCurrent = beginFlow();
    setBusy("sign-in");
    setError(null);
    // Both kinds of failure, an answer without success and a rejected call, become one text; null
    // means success.
    const failure = await api()
      .claudeCompleteOAuth(keyName, code, state, verifier)
      .then(failureOf, (thrown) => plainError(thrown, SIGN_IN_FAILED));
    if (!isCurrent()) return;
    setBusy(null);
    if (failure) setError(failure);
    else onConnected?.();
  }

  async function signInInBrowser({ start, cancel }: BrowserFlow) {
    const isCurrent = beginFlow();
    // Stored before start is called, so that going back or a timeout can cancel the sign-in while
    // it is pending.
    cancelBrowser.current = cancel;
    setView({ name: "browser" });
    const timer = setTimeout(() => {
      if (!isCurrent()) return;
      // abandon raises the number first, so the answer that start gives after the cancelling can't
      // replace the timeout view.
      abandon();
      setView({ name: "browser-timeout" });
    }, SIGN_IN_WAIT_MS);
    const failure = await start(keyName).then(failureOf, (thrown) =>
      plainError(thrown, SIGN_IN_FAILED),
    );
    clearTimeout(timer);
    if (!isCurrent()) return;
    cancelBrowser.current = null;
    if (!failure) return onConnected?.();
    setError(failure);
    setView(CHOOSE);
  }

  function backToChoice() {
    abandon();
    // The abandoned flow no longer clears busy itself, so it has to be done here, or the buttons
    // would stay disabled.
    setBusy(null);
    setError(null);
    setView(CHOOSE);
  }

  return { view, busy, error, saveKey, startSignIn, connectClaude, backToChoice };
}

type BrowserFlow = NonNullable<NonNullable<ReturnType<typeof oauthConfig>>["browser"]>;

/**
 * An empty error text counts as none: a failed result with "" gives SIGN_IN_FAILED. Otherwise the
 * caller would take the empty text for success.
 */
const failureOf = (result: { success: boolean; error?: string }): string | null =>
  result.success ? null : result.error || SIGN_IN_FAILED;

const plainError = (failure: unknown, fallback: string): string =>
  ipcErrorMessage(failure, fallback).trim() || fallback;
