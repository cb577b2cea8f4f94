import { setTimeout as pause } from "node:timers/promises";
import { type LinkService, openLinkService } from "./link-service.ts";

/** Where the keys of a linked account are kept for its channel. */
export interface CredentialStore {
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  delete(key: string): Promise<void>;
  list(): Promise<readonly string[]>;
}

export interface PairingCallbacks {
  /** Each code takes the place of the one before. */
  onQr(text: string): void;
  onLinked(): void;
  onError(message: string): void;
}

const POLL_MS = 250;

/** Succeeds once the phone has linked and its keys are stored; aborted, it fails with the reason. */
export async function startWhatsAppPairing(
  store: CredentialStore,
  callbacks: PairingCallbacks,
  signal: AbortSignal,
): Promise<void> {
  try {
    signal.throwIfAborted();
    const keys = await waitForScan(openLinkService(signal), callbacks, signal);
    await replaceKeys(store, keys, signal);
  } catch (error) {
    signal.throwIfAborted();
    callbacks.onError(error instanceof Error ? error.message : String(error));
    throw error;
  }
  callbacks.onLinked();
}

type Keys = Readonly<Record<string, string>>;

async function waitForScan(
  service: LinkService,
  { onQr }: PairingCallbacks,
  signal: AbortSignal,
): Promise<Keys> {
  const id = await service.begin();
  let shown: string | undefined;
  try {
    for (;;) {
      const progress = await service.progress(id);
      if (progress.state === "linked") return progress.keys;
      if (progress.state === "expired") throw new Error("No QR code was scanned in time.");
      if (progress.qr !== shown) onQr(progress.qr);
      shown = progress.qr;
      await pause(POLL_MS, undefined, { signal });
    }
  } finally {
    service.end(id);
  }
}

/** An earlier attempt may have left keys; mixed with the new ones they would fit no device. */
async function replaceKeys(store: CredentialStore, keys: Keys, signal: AbortSignal) {
  for (const key of await store.list()) {
    signal.throwIfAborted();
    await store.delete(key);
  }
  for (const [key, value] of Object.entries(keys)) {
    signal.throwIfAborted();
    await store.set(key, value);
  }
  signal.throwIfAborted();
}
