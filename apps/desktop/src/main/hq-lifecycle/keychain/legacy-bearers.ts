import { createHash } from "node:crypto";
import { chmod, mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isNonemptyString, isRecord, parseJson } from "../../../shared/records.ts";
import { createFileOnce, flushFolder } from "../../lib/atomic-file.ts";
import { exists } from "../../lib/files.ts";
import { ACCOUNTS, hqAccount } from "./accounts.ts";
import type { KeychainCalls } from "./keychain-calls.ts";

/**
 * Moves the bearers that an older version kept for its only HQ to this one, unless another HQ took
 * them before. True when at least one moved.
 */
export async function migrateLegacyBearers(
  { read, write, erase }: KeychainCalls,
  hqId: string,
  owner: { readonly service: string; readonly dir: string },
): Promise<boolean> {
  if (!hqId || (await claimLegacyBearers(hqId, owner)) !== hqId) return false;
  let moved = false;
  for (const base of [ACCOUNTS.managementToken, ACCOUNTS.chatToken]) {
    const legacy = await read(base);
    if (legacy === null) continue;
    const own = hqAccount(base, hqId);
    if ((await read(own)) === null) {
      await write(own, legacy);
      moved = true;
    }
    await erase(base);
    if ((await read(base)) !== null) throw new Error(`Could not remove legacy bearer "${base}"`);
  }
  return moved;
}

/** Answers the HQ that owns the move. The first claim of a service wins for good. */
async function claimLegacyBearers(
  hqId: string,
  { service, dir }: { readonly service: string; readonly dir: string },
): Promise<string> {
  const name = createHash("sha256").update(service).digest("hex");
  const path = join(dir, `${name}-legacy-bearers.json`);
  // A full disk must not keep anybody from an HQ that runs.
  if (!(await exists(path))) {
    await mkdir(dir, { recursive: true, mode: 0o700 });
    await chmod(dir, 0o700);
    await createFileOnce(path, JSON.stringify({ hqId }), { mode: 0o600 });
    await flushFolder(dir);
  }
  const record = parseJson(await readFile(path, "utf8"));
  if (!isRecord(record) || !isNonemptyString(record.hqId)) {
    throw new Error("Invalid legacy bearer migration owner record");
  }
  return record.hqId;
}
