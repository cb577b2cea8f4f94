import { homedir } from "node:os";
import { join } from "node:path";
import type { RemoteGatewaySecrets } from "../../hq-connection/active-hq/endpoint.ts";
import type { KeychainTimeoutError } from "../../lib/keychain-timeout.ts";
import { ACCOUNTS, hqAccount } from "./accounts.ts";
import {
  clearIssuedGateway,
  type IssuedGateway,
  migrateLegacyIssuedGateway,
  readIssuedGateway,
  writeIssuedGateway,
} from "./issued-gateway.ts";
import { createKeychainCalls, DEFAULT_KEYCHAIN_TIMEOUT_MS } from "./keychain-calls.ts";
import { type EntryFactory, nativeEntryFactory } from "./keychain-entry.ts";
import { migrateLegacyBearers } from "./legacy-bearers.ts";
import { resolveKeychainService } from "./service-name.ts";

export interface KeychainStore {
  getGatewayToken(hqId: string): Promise<string | null>;
  setGatewayToken(hqId: string, token: string): Promise<void>;
  getChatToken(hqId: string): Promise<string | null>;
  setChatToken(hqId: string, token: string): Promise<void>;
  /** True when a bearer of an older version became this HQ's. */
  migrateLegacyBearers(hqId: string): Promise<boolean>;
  getIssuedGateway(hqId: string): Promise<IssuedGateway | null>;
  setIssuedGateway(hqId: string, issued: IssuedGateway): Promise<void>;
  clearIssuedGateway(hqId: string): Promise<void>;
  migrateLegacyIssuedGateway(hqId: string): Promise<boolean>;
  /** `keysId` names an HQ elsewhere; an empty one means the only one that older versions knew. */
  getRemoteGatewaySecrets(keysId: string): Promise<RemoteGatewaySecrets | undefined>;
  setRemoteGatewaySecrets(keysId: string, secrets: RemoteGatewaySecrets): Promise<void>;
}

/** Keeps the secrets of the HQs in the system's keychain. */
export function createDefaultKeychainStore(
  options: {
    readonly service?: string;
    readonly entryFactory?: EntryFactory;
    readonly timeoutMs?: number;
    /** For a store that words its silence itself. */
    readonly timeoutError?: () => KeychainTimeoutError;
    /** Records which HQ took over an older version's bearers. */
    readonly migrationOwnerDir?: string;
  } = {},
): KeychainStore {
  const {
    service = resolveKeychainService(),
    entryFactory = nativeEntryFactory,
    timeoutMs = DEFAULT_KEYCHAIN_TIMEOUT_MS,
    timeoutError,
    // One keychain serves every data home, so this doesn't move with it.
    migrationOwnerDir = join(homedir(), ".orvanta", "keychain-migrations"),
  } = options;
  const calls = createKeychainCalls({ service, entryFactory, timeoutMs, timeoutError });
  const { read, write } = calls;

  return {
    getGatewayToken: (hqId) => read(hqAccount(ACCOUNTS.managementToken, hqId)),
    setGatewayToken: (hqId, token) => write(hqAccount(ACCOUNTS.managementToken, hqId), token),
    getChatToken: (hqId) => read(hqAccount(ACCOUNTS.chatToken, hqId)),
    setChatToken: (hqId, token) => write(hqAccount(ACCOUNTS.chatToken, hqId), token),
    migrateLegacyBearers: (hqId) =>
      migrateLegacyBearers(calls, hqId, { service, dir: migrationOwnerDir }),

    getIssuedGateway: (hqId) => readIssuedGateway(calls, hqId),
    setIssuedGateway: (hqId, issued) => writeIssuedGateway(calls, hqId, issued),
    clearIssuedGateway: (hqId) => clearIssuedGateway(calls, hqId),
    migrateLegacyIssuedGateway: (hqId) => migrateLegacyIssuedGateway(calls, hqId),

    async getRemoteGatewaySecrets(keysId) {
      const managementToken = await read(hqAccount(ACCOUNTS.remoteManagementToken, keysId));
      const chatToken = await read(hqAccount(ACCOUNTS.remoteChatToken, keysId));
      const relayCredential = await read(hqAccount(ACCOUNTS.remoteRelayCredential, keysId));
      if (!managementToken || !chatToken) return undefined;
      return { managementToken, chatToken, ...(relayCredential ? { relayCredential } : {}) };
    },
    async setRemoteGatewaySecrets(keysId, { managementToken, chatToken, relayCredential = "" }) {
      await write(hqAccount(ACCOUNTS.remoteManagementToken, keysId), managementToken);
      await write(hqAccount(ACCOUNTS.remoteChatToken, keysId), chatToken);
      await write(hqAccount(ACCOUNTS.remoteRelayCredential, keysId), relayCredential);
    },
  };
}
