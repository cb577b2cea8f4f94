import type { AnalyticsPreference } from "../../shared/account.ts";
import { oneByOne } from "../../shared/one-by-one.ts";
import type { AnalyticsBatch, ControlPlaneClient } from "../account/control-plane-client.ts";
import { quietTimeout } from "../lib/timers.ts";

const FLUSH_AT = 20;
const FLUSH_INTERVAL_MS = 10_000;
const MAX_QUEUE = 200;
const BATCH = 50;

export type AnalyticsEvent = AnalyticsBatch["events"][number];
export type Track = DesktopAnalytics["track"];

export interface AnalyticsOptions {
  readonly client: Pick<
    ControlPlaneClient,
    "sendEvents" | "getFlags" | "getAnalyticsPreference" | "setAnalyticsEnabled"
  >;
  readonly isSignedIn: () => Promise<boolean>;
  readonly channel: string;
  readonly appVersion: string;
  readonly onConsentChange: (enabled: boolean) => void;
}

export type DesktopAnalytics = ReturnType<typeof createDesktopAnalytics>;

/** Usage events leave only for a signed-in account that is known to allow it. */
export function createDesktopAnalytics(options: AnalyticsOptions) {
  const { client } = options;
  let current = newGeneration();

  /** Never fails. */
  const isSignedIn = () => options.isSignedIn().catch(() => false);

  const send = ({ end }: Generation, events: readonly AnalyticsEvent[]) => {
    const { channel, appVersion } = options;
    return client
      .sendEvents({ platform: "desktop", channel, app_version: appVersion, events }, end.signal)
      .then(
        () => true,
        () => false,
      );
  };

  const setEnabled = (account: Generation, enabled: boolean) => {
    account.enabled = enabled;
    account.decided.resolve();
    options.onConsentChange(enabled);
    if (!enabled) dropEvents(account);
  };

  /** Follows the control plane's answer; fails when the account changes meanwhile. */
  const followPreference = <Answer extends { readonly enabled: boolean }>(
    account: Generation,
    ask: (signal: AbortSignal) => Promise<Answer>,
  ) =>
    account.preferenceCalls(async () => {
      account.end.signal.throwIfAborted();
      const answer = await ask(account.end.signal);
      account.end.signal.throwIfAborted();
      setEnabled(account, answer.enabled);
      return answer;
    });

  const loadPreference = async (account: Generation) => {
    await followPreference(account, client.getAnalyticsPreference).catch(() => undefined);
  };

  const flushStep = async (account: Generation) => {
    const freshCount = Math.min(account.queue.length, BATCH - account.retry.length);
    if (freshCount + account.retry.length === 0) return;

    const signedIn = await isSignedIn();
    if (signedIn && account.enabled === undefined) await loadPreference(account);
    if (account.end.signal.aborted || account.isHeld || (signedIn && !account.enabled)) return;

    const fresh = account.queue.splice(0, freshCount);
    const batch = [...account.retry.splice(0), ...fresh];
    // What happened without an account belongs to none.
    if (!signedIn || batch.length === 0) return;
    const wasSent = await send(account, batch);
    if (!wasSent && !account.end.signal.aborted && account.enabled) account.retry = fresh;
  };

  /** Sends one batch. Never fails. */
  const flush = () => {
    const account = current;
    stopTimer(account);
    return account.flushes(() => flushStep(account));
  };

  const flushLater = () => quietTimeout(() => void flush(), FLUSH_INTERVAL_MS);

  return {
    isSignedIn,
    flush,
    flags: () => current.flags,
    /** Fires at the next reset. */
    accountSignal: () => current.end.signal,

    track(
      event: string,
      properties?: AnalyticsEvent["properties"],
      timestamp = new Date().toISOString(),
    ): void {
      if (current.enabled === false) return;
      const hasProperties = properties && Object.keys(properties).length > 0;
      current.queue.push({ event, timestamp, ...(hasProperties && { properties }) });
      if (current.queue.length > MAX_QUEUE) current.queue.shift();
      if (current.queue.length >= FLUSH_AT) void flush();
      else current.cancelTimer ??= flushLater();
    },

    /**
     * For events that are kept elsewhere until they are dealt with. It waits for the preference, and
     * answers true when they were sent or aren't wanted.
     */
    async deliver(events: readonly AnalyticsEvent[]): Promise<boolean> {
      const account = current;
      await account.decided.promise;
      const signedIn = await isSignedIn();
      if (account.end.signal.aborted) return false;
      return !account.enabled || (signedIn && !account.isHeld && send(account, events));
    },

    /** Never fails: a preference that can't be read stays as it was. */
    async loadPreference(signal: AbortSignal): Promise<void> {
      if (!signal.aborted) await loadPreference(current);
    },

    async getPreference(): Promise<AnalyticsPreference> {
      const account = current;
      const signedIn = await isSignedIn();
      account.end.signal.throwIfAborted();
      if (!signedIn) return { enabled: false, available: false };
      return followPreference(account, client.getAnalyticsPreference);
    },

    /** Stores the preference with the account, and answers what was stored. */
    async savePreference(enabled: boolean): Promise<boolean> {
      const account = current;
      account.isHeld = !enabled;
      try {
        const stored = await followPreference(account, async (signal) => ({
          enabled: await client.setAnalyticsEnabled(enabled, signal),
        }));
        return stored.enabled;
      } finally {
        account.isHeld = false;
        if (account.queue.length > 0) account.cancelTimer ??= flushLater();
      }
    },

    /** Never fails. */
    async refreshFlags(signal: AbortSignal): Promise<void> {
      const account = current;
      if (signal.aborted) return;
      const flags = await client.getFlags(signal).catch(() => undefined);
      if (flags && !signal.aborted) account.flags = flags;
    },

    /** Forgets all of the account so far, and ends what is under way for it. */
    reset(): void {
      const before = current;
      current = newGeneration();
      options.onConsentChange(true);
      before.end.abort();
      before.decided.resolve();
      dropEvents(before);
    },
  };
}

type Generation = ReturnType<typeof newGeneration>;

/** All that belongs to one account, so that nothing of it ever reaches the next. */
const newGeneration = () => ({
  end: new AbortController(),
  flushes: oneByOne(),
  /** In turn, so that a slow read can't undo a later change. */
  preferenceCalls: oneByOne(),
  /** Settles when `enabled` is known, or never will be. */
  decided: Promise.withResolvers<void>(),
  /** Unknown until the account's preference was read; events wait for that. */
  enabled: undefined as boolean | undefined,
  /** The user has just refused, and the account hasn't stored that yet: nothing leaves meanwhile. */
  isHeld: false,
  queue: [] as AnalyticsEvent[],
  retry: [] as AnalyticsEvent[],
  flags: {} as Record<string, unknown>,
  cancelTimer: undefined as (() => void) | undefined,
});

function dropEvents(account: Generation): void {
  account.queue = [];
  account.retry = [];
  stopTimer(account);
}

function stopTimer(account: Generation): void {
  account.cancelTimer?.();
  account.cancelTimer = undefined;
}
