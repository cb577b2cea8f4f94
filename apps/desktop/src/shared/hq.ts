import type { ConnectionIssue } from "./conversations.ts";
import {
  flag,
  ifGiven,
  list,
  number,
  oneOf,
  optional,
  orElse,
  orNull,
  type Read,
  record,
  text,
  textOrNull,
  word,
} from "./reader.ts";

/** The HQ as the application sees it: its health, version, connection and browser. */

export type GatewayStatus = "starting" | "healthy" | "unhealthy";

export type RelayConnection = Read<typeof relayConnection>;
const relayConnection = oneOf(["connected", "connecting", "disconnected", "stopped", "disabled"]);

export interface HqVersionStatus {
  readonly hqId: string;
  readonly runningVersion: string | null;
  readonly bundledVersion: string | null;
  readonly relation: "older" | "same" | "newer" | "unknown";
  /** This process is the result of a replacement by the shipped version. */
  readonly updated: boolean;
}

export interface HqVersionContext {
  readonly hqId: string;
  readonly displayName: string;
  readonly canRestart: boolean;
  readonly version: HqVersionStatus | null;
  readonly startedAt: string | null;
  readonly relay: RelayConnection | null;
}

export type GatewayConnectionProfile = Read<typeof connectionProfile>;
export const connectionProfile = record({
  mode: orElse(word<"local" | "relay">(), "local"),
  name: optional(text),
  managementBaseUrl: optional(text),
  chatBaseUrl: optional(text),
  updatedAt: optional(text),
  gatewayId: optional(text),
  apiVersion: optional(number),
  capabilities: optional(list(text)),
  /** The id of its tokens in the keychain. Older versions had room for one HQ, and no such id. */
  keysId: optional(text),
  /** The arguments that lead `ssh` to its server, when the application has installed it there. */
  server: optional(text),
});

/** An HQ that lies on this computer, or was used from it, besides the one in use. */
export interface OtherHq {
  readonly id: string;
  readonly name: string;
  /** Of an HQ on another computer. */
  readonly address?: string;
  /** Of an HQ on this computer. */
  readonly lastUsedAt?: string;
}

export interface GatewayConnectionStatus {
  readonly profile: GatewayConnectionProfile;
  readonly hasRemoteSecrets: boolean;
  readonly health: "unknown" | "healthy" | "unhealthy";
  readonly issue?: Omit<ConnectionIssue, "conversation">;
}

/** What a relay asks of every request and socket before it passes them on to an HQ. */
export const RELAY_CREDENTIAL_HEADER = "x-zelk-relay-credential";

export interface GatewayRelayInput {
  readonly mode?: "relay";
  readonly name?: string;
  readonly managementBaseUrl: string;
  readonly chatBaseUrl?: string;
  readonly managementToken: string;
  readonly chatToken: string;
  readonly relayCredential?: string;
}

export type GatewayRelayTest =
  | { readonly ok: true; readonly status: GatewayConnectionStatus }
  | { readonly ok: false; readonly message: string };

export interface VpsDeployRequest {
  readonly host: string;
  readonly user?: string;
  readonly sshPort?: number;
  readonly sshKeyPath?: string;
  readonly installDir?: string;
  readonly dataDir?: string;
  readonly repoUrl?: string;
  readonly branch?: string;
  readonly gatewayId: string;
  readonly relayUrl: string;
  readonly relayToken: string;
  readonly managementToken?: string;
  readonly chatToken?: string;
  readonly relayCredential?: string;
  readonly name?: string;
}

/** The HQ that is installed on a server; "interrupted" when the application ended first. */
export interface DeploymentStatus {
  readonly name: string;
  readonly state: "running" | "ready" | "interrupted";
}

export type BrowserSource = "chrome" | "edge" | "managed" | "config";
const sourceOrNull = orElse(orNull(word<BrowserSource>()), null);

export type BrowserInstall = Read<typeof browserInstall>;
const browserInstall = record({
  state: word<"idle" | "downloading" | "verifying" | "done" | "failed">(),
  done: orElse(number, 0),
  total: orElse(number, 0),
  error: optional(orNull(text)),
});

export const startedInstall = record({ install: browserInstall });

export type BrowserStatus = Read<typeof browserStatus>;
export const browserStatus = record({
  source: sourceOrNull,
  path: textOrNull,
  managedBuildId: textOrNull,
  unverifiedSource: sourceOrNull,
  unverifiedPath: textOrNull,
  unverifiedReason: optional(orNull(text)),
  unverifiedDetail: textOrNull,
  install: browserInstall,
  sizes: record({ downloadMb: number, diskMb: number }),
  liveSessions: orElse(number, 0),
});

export type BrowserProfile = Read<typeof browserProfile>;
const browserProfile = record({
  name: text,
  inUse: orElse(flag, false),
  lastUsedAt: orElse(text, ""),
  sizeBytes: orElse(number, 0),
});

export const browserProfiles = record({ profiles: list(browserProfile, "name") });

export type MessageRoutingView = Read<typeof messageRouting>;
export const messageRouting = record({
  config: record({ mode: word<"auto" | "ask">() }),
  reason: optional(text),
});

/** All of it may be missing until a language was chosen. */
export const speechConfig = record({
  config: ifGiven(record({ stt: ifGiven(record({ language: ifGiven(orNull(text)) })) })),
});

/** Lenient, since what answers may be an HQ of any release, or none: the callers judge it. */
export type HqHealth = Read<typeof health>;
export const health = record({
  status: orElse(text, ""),
  startedAt: orElse(text, ""),
  pid: optional(number),
  version: optional(text),
  /** The hash of its program, which tells apart what was built of one version. */
  build: optional(text),
  contractVersion: optional(number),
  apiVersion: optional(number),
  capabilities: optional(list(text)),
});

/** Without the counts an update would end the work that they stand for. */
export type RuntimeStatus = Read<typeof runtimeStatus>;
export const runtimeStatus = record({
  execution: record({ activeCanonicalTurns: number, activeLegacyTurns: number }),
  relay: optional(record({ connection: relayConnection })),
});

export type HqIdentity = Read<typeof identity>;
export const identity = record({
  /** None before an account has given it one. */
  gatewayId: optional(text),
  publicKey: text,
});
