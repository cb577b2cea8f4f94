import type { ConnectionIssue } from "./conversations.ts";

/** The HQ as the application sees it: its health, version, connection and browser. */

export type GatewayStatus = "starting" | "healthy" | "unhealthy";

export type RelayConnection = "connected" | "connecting" | "disconnected" | "stopped" | "disabled";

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

export interface GatewayConnectionProfile {
  readonly mode: "local" | "relay";
  readonly name?: string;
  readonly managementBaseUrl?: string;
  readonly chatBaseUrl?: string;
  readonly updatedAt?: string;
  readonly gatewayId?: string;
  readonly apiVersion?: number;
  readonly capabilities?: readonly string[];
  /** The id of its tokens in the keychain. Older versions had room for one HQ, and no such id. */
  readonly keysId?: string;
  /** The arguments that lead `ssh` to its server, when the application has installed it there. */
  readonly server?: string;
}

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

export interface BrowserInstall {
  readonly state: "idle" | "downloading" | "verifying" | "done" | "failed";
  readonly done: number;
  readonly total: number;
  readonly error?: string | null;
}

export interface BrowserStatus {
  readonly source: BrowserSource | null;
  readonly path: string | null;
  readonly managedBuildId: string | null;
  readonly unverifiedSource: BrowserSource | null;
  readonly unverifiedPath: string | null;
  readonly unverifiedReason?: string | null;
  readonly unverifiedDetail: string | null;
  readonly install: BrowserInstall;
  readonly sizes: { readonly downloadMb: number; readonly diskMb: number };
  readonly liveSessions: number;
}

export interface BrowserProfile {
  readonly name: string;
  readonly inUse: boolean;
  readonly lastUsedAt: string;
  readonly sizeBytes: number;
}

export interface MessageRoutingView {
  readonly config: { readonly mode: "auto" | "ask" };
  readonly reason?: string;
}

export interface HqHealth {
  readonly status: string;
  readonly startedAt: string;
  readonly pid?: number;
  readonly version?: string;
  /** The hash of its program, which tells apart what was built of one version. */
  readonly build?: string;
  readonly contractVersion?: number;
  readonly apiVersion?: number;
  readonly capabilities?: readonly string[];
}

export interface RuntimeStatus {
  readonly execution: {
    readonly activeCanonicalTurns: number;
    readonly activeLegacyTurns: number;
  };
  readonly relay?: { readonly connection: RelayConnection };
}

export interface HqIdentity {
  /** None before an account has given it one. */
  readonly gatewayId?: string;
  readonly publicKey: string;
}
