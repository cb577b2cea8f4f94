/*
 * Keeps the relay identity of one HQ as four separate keychain accounts and joins them into one
 * record on reading. Reading alone decides whether a record exists, so writing and clearing order
 * their steps around it, and the migration is a read, a write and a clear run one after the other.
 */
import { ACCOUNTS, hqAccount } from "./accounts.ts";
import type { KeychainCalls } from "./keychain-calls.ts";

/** The relay identity that the user's account issued to one HQ. */
export interface IssuedGateway {
  readonly gatewayId: string;
  readonly subdomain: string;
  readonly host: string;
  readonly dialToken?: string;
}

export async function readIssuedGateway(
  { read }: KeychainCalls,
  hqId: string,
): Promise<IssuedGateway | null> {
  const gatewayId = await read(hqAccount(ACCOUNTS.issuedId, hqId));
  const subdomain = await read(hqAccount(ACCOUNTS.issuedSubdomain, hqId));
  const host = await read(hqAccount(ACCOUNTS.issuedHost, hqId));
  const dialToken = await read(hqAccount(ACCOUNTS.issuedDialToken, hqId));
  // An empty text counts as missing here, just like null.
  if (!gatewayId || !subdomain || !host) return null;
  return { gatewayId, subdomain, host, ...(dialToken ? { dialToken } : {}) };
}

/** The id comes last: an interrupted write reads as no record. */
export async function writeIssuedGateway(
  { write }: KeychainCalls,
  hqId: string,
  issued: IssuedGateway,
): Promise<void> {
  // Written even when absent, so that the dial token of an earlier identity doesn't outlive it.
  await write(hqAccount(ACCOUNTS.issuedDialToken, hqId), issued.dialToken ?? "");
  await write(hqAccount(ACCOUNTS.issuedHost, hqId), issued.host);
  await write(hqAccount(ACCOUNTS.issuedSubdomain, hqId), issued.subdomain);
  await write(hqAccount(ACCOUNTS.issuedId, hqId), issued.gatewayId);
}

export async function clearIssuedGateway({ remove }: KeychainCalls, hqId: string): Promise<void> {
  // The id goes first: a clearing cut short after it leaves parts that read as no record.
  await remove(hqAccount(ACCOUNTS.issuedId, hqId));
  await remove(hqAccount(ACCOUNTS.issuedSubdomain, hqId));
  await remove(hqAccount(ACCOUNTS.issuedHost, hqId));
  await remove(hqAccount(ACCOUNTS.issuedDialToken, hqId));
}

/** Moves the identity that an older version kept for its only HQ. */
export async function migrateLegacyIssuedGateway(
  calls: KeychainCalls,
  hqId: string,
): Promise<boolean> {
  // An empty id names the legacy accounts themselves, which the clearing below would then wipe.
  if (!hqId || (await readIssuedGateway(calls, hqId))) return false;
  const legacy = await readIssuedGateway(calls, "");
  if (!legacy) return false;
  await writeIssuedGateway(calls, hqId, legacy);
  // Reached only after the whole write succeeded; until then the legacy record stays.
  await clearIssuedGateway(calls, "");
  return true;
}
