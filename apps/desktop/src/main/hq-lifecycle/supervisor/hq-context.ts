import type { ChildProcess } from "node:child_process";
import type { HqVersionStatus } from "../../../shared/hq.ts";
import { type OneByOne, oneByOne } from "../../../shared/one-by-one.ts";
import type { HqFolder } from "../data-home/active-hq-folder.ts";
import { takesLegacyBearers } from "../data-home/hq-meta.ts";
import type { IssuedGateway, KeychainStore } from "../keychain/keychain-store.ts";
import type { FixedPorts } from "../process/fixed-ports.ts";
import type { HqExit, LaunchedHq } from "../process/hq-launch.ts";
import { defaultProcessKiller, type ProcessKiller } from "../process/signals.ts";
import type { Spawner } from "../process/spawner.ts";
import { hasMarker } from "./marker-files.ts";

export interface SupervisorOptions {
  readonly folder: HqFolder;
  /** Moves the relay identity that an older version kept for its only HQ, before it is read. */
  readonly takeRelayIdentity?: () => Promise<void>;
  readonly projectRoot: string;
  /** The version that ships with the application, when it is known. */
  readonly bundledHqVersion: string | null;
  /** Which of its builds, when it is known. The start doesn't wait for it until an HQ has answered. */
  readonly bundledHqBuild: Promise<string | null>;
  /** Empty without hosted services: the HQ then gets no relay. */
  readonly controlPlaneUrl: string;
  readonly ports: FixedPorts;
  readonly keychain: KeychainStore;
  readonly spawn: Spawner;
  /** An HQ that was started here ended by itself. */
  readonly onHqExited?: (exit: HqExit & { readonly pid: number }) => void;
  readonly onHqUpdated?: () => void;
  readonly onKeychainWait?: () => void;
  /** Hands a new chat token to the account; on false the old one stays in use. */
  readonly uploadChatToken?: (chatToken: string) => Promise<boolean>;
  readonly onChatTokenRotated?: () => Promise<void>;

  readonly killer?: ProcessKiller;
  readonly startTimeoutMs?: number;
  readonly chatTokenRotation?: ChatTokenRotation;
}

/** When a long-lived chat token is replaced once. */
export type ChatTokenRotation = "other-users" | "always" | "off";

/** The process of a start time, so that a reused process id is never taken for it. */
export interface HqProcess {
  readonly pid: number;
  readonly startedAt: string;
}

export const isSameHq = (
  one: HqProcess | null | undefined,
  other: HqProcess | null | undefined,
): boolean => !!one && one.pid === other?.pid && one.startedAt === other.startedAt;

/** One HQ with all that its start, restart, update and stop share. */
export type HqContext = SupervisorOptions & typeof DEFAULTS & HqState;

const DEFAULTS = {
  killer: defaultProcessKiller,
  startTimeoutMs: 30_000,
  chatTokenRotation: "other-users" as ChatTokenRotation,
  uploadChatToken: async (_chatToken: string) => true,
  takeRelayIdentity: async () => {},
};

interface HqState {
  /** Follows each start of the HQ here: its program may be built anew at any time. */
  bundledHqBuild: Promise<string | null>;
  /** Keeps all changes of the HQ's records in order. */
  readonly changeRecords: OneByOne;
  /** The HQ process that was started here, while it lives. */
  child?: LaunchedHq;
  /** Their end is no crash. */
  readonly signalledHere: WeakSet<ChildProcess>;
  /** By which its command line is found, also when the folder that holds it is gone. */
  instanceId?: string | null;
  observed?: HqProcess & { readonly status: HqVersionStatus };
  /** The process whose update to the shipped version failed or must wait; it may be fit to serve. */
  failedUpdate?: HqProcess & { readonly keepServing: boolean };
  waitsForKeychain: boolean;
  legacyBearersMoved?: Promise<unknown>;
}

export function createHqContext(options: SupervisorOptions): HqContext {
  return {
    ...DEFAULTS,
    ...options,
    changeRecords: oneByOne(),
    signalledHere: new WeakSet(),
    waitsForKeychain: false,
  };
}

export function noteKeychainWait(hq: HqContext): void {
  hq.waitsForKeychain = true;
  hq.onKeychainWait?.();
}

/** The id under which the HQ's bearers are kept; an older version's are moved there first. */
export async function bearerHqId(hq: HqContext): Promise<string> {
  const { hqId, dir } = hq.folder;
  const move = async () =>
    (await takesLegacyBearers(dir)) && hq.keychain.migrateLegacyBearers(hqId);
  hq.legacyBearersMoved ??= move();
  await hq.legacyBearersMoved.catch((error) => {
    hq.legacyBearersMoved = undefined;
    throw error;
  });
  return hqId;
}

/** An HQ that has its key must not get another one while the keychain is locked. */
export const managementToken = async (hq: HqContext): Promise<string | null> =>
  hq.keychain.getGatewayToken(
    await bearerHqId(hq),
    await hasMarker(hq.folder.dir, "hq-bearer-rotated"),
  );

export const chatToken = async (hq: HqContext): Promise<string | null> =>
  hq.keychain.getChatToken(await bearerHqId(hq));

export async function issuedGateway(hq: HqContext): Promise<IssuedGateway | null> {
  await hq.takeRelayIdentity();
  return hq.keychain.getIssuedGateway(hq.folder.hqId);
}
