import { homedir } from "node:os";
import { join } from "node:path";
import type { RemoteGatewaySecrets } from "../../hq-connection/active-hq/endpoint.ts";
import type { KeychainTimeoutError } from "../../lib/failures.ts";
import { ACCOUNTS, hqAccount, resolveKeychainService } from "./accounts.ts";
import { createKeychainCalls, DEFAULT_KEYCHAIN_TIMEOUT_MS } from "./keychain-calls.ts";
import { type EntryFactory, nativeEntryFactory } from "./keychain-entry.ts";
import { migrateLegacyBearers } from "./legacy-bearers.ts";

/** The relay identity that the user's account issued to one HQ. */
export interface IssuedGateway {
  readonly gatewayId: string;
  readonly subdomain: string;
  readonly host: string;
  readonly dialToken?: string;
}

/** The id comes last: an interrupted write reads as no record. */
const ISSUED = {
  dialToken: ACCOUNTS.issuedDialToken,
  host: ACCOUNTS.issuedHost,
  subdomain: ACCOUNTS.issuedSubdomain,
  gatewayId: ACCOUNTS.issuedId,
};
const REMOTE = {
  managementToken: ACCOUNTS.remoteManagementToken,
  chatToken: ACCOUNTS.remoteChatToken,
  relayCredential: ACCOUNTS.remoteRelayCredential,
};

export type KeychainStore = ReturnType<typeof createDefaultKeychainStore>;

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
) {
  const {
    service = resolveKeychainService(),
    entryFactory = nativeEntryFactory,
    timeoutMs = DEFAULT_KEYCHAIN_TIMEOUT_MS,
    timeoutError,
    // One keychain serves every data home, so this doesn't move with it.
    migrationOwnerDir = join(homedir(), ".orvanta", "keychain-migrations"),
  } = options;
  const calls = createKeychainCalls({ service, entryFactory, timeoutMs, timeoutError });
  const { read, write, remove } = calls;

  /** What belongs together lies in an account for each part. */
  async function readParts<Part extends string>(bases: Record<Part, string>, hqId: string) {
    const parts: Partial<Record<Part, string>> = {};
    for (const part in bases) parts[part] = (await read(hqAccount(bases[part], hqId))) || undefined;
    return parts;
  }
  async function writeParts<Part extends string>(
    bases: Record<Part, string>,
    hqId: string,
    parts: Partial<Record<Part, string>>,
  ): Promise<void> {
    for (const part in bases) await write(hqAccount(bases[part], hqId), parts[part] ?? "");
  }

  async function getIssuedGateway(hqId: string): Promise<IssuedGateway | null> {
    const { gatewayId, subdomain, host, dialToken } = await readParts(ISSUED, hqId);
    if (!gatewayId || !subdomain || !host) return null;
    return { gatewayId, subdomain, host, ...(dialToken && { dialToken }) };
  }
  const setIssuedGateway = (hqId: string, issued: IssuedGateway) =>
    writeParts(ISSUED, hqId, issued);
  async function clearIssuedGateway(hqId: string): Promise<void> {
    for (const base of Object.values(ISSUED).toReversed()) await remove(hqAccount(base, hqId));
  }

  return {
    getGatewayToken: (hqId: string, wasStored?: boolean) =>
      read(hqAccount(ACCOUNTS.managementToken, hqId), wasStored),
    setGatewayToken: (hqId: string, token: string) =>
      write(hqAccount(ACCOUNTS.managementToken, hqId), token),
    getChatToken: (hqId: string) => read(hqAccount(ACCOUNTS.chatToken, hqId)),
    setChatToken: (hqId: string, token: string) =>
      write(hqAccount(ACCOUNTS.chatToken, hqId), token),
    /** True when a bearer of an older version became this HQ's. */
    migrateLegacyBearers: (hqId: string) =>
      migrateLegacyBearers(calls, hqId, { service, dir: migrationOwnerDir }),
    getIssuedGateway,
    setIssuedGateway,
    clearIssuedGateway,
    /** Moves the identity that an older version kept for its only HQ. */
    async migrateLegacyIssuedGateway(hqId: string): Promise<boolean> {
      if (!hqId || (await getIssuedGateway(hqId))) return false;
      const legacy = await getIssuedGateway("");
      if (!legacy) return false;
      await setIssuedGateway(hqId, legacy);
      await clearIssuedGateway("");
      return true;
    },
    /** `keysId` names an HQ elsewhere; an empty one means the only one that older versions knew. */
    async getRemoteGatewaySecrets(keysId: string): Promise<RemoteGatewaySecrets | undefined> {
      const { managementToken, chatToken, relayCredential } = await readParts(REMOTE, keysId);
      if (!managementToken || !chatToken) return undefined;
      return { managementToken, chatToken, ...(relayCredential && { relayCredential }) };
    },
    setRemoteGatewaySecrets: (keysId: string, secrets: RemoteGatewaySecrets) =>
      writeParts(REMOTE, keysId, secrets),
  };
}
