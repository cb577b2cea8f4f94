import { errorMessage } from "../../lib/error-message.ts";
import { isKeychainTimeout } from "../../lib/failures.ts";
import { errorCode } from "../../lib/files.ts";
import { readHqMeta, writeHqMeta } from "../data-home/hq-meta.ts";

export const legacyMoveErrorText = (error: unknown, way = "~/.zelk to ~/.orvanta"): string =>
  `orvanta could not move your data from ${way}: ${describeMoveError(error)}. Fix the folder, then click Try again.`;

/**
 * Hands the older version's relay identity to the HQ that moved, once. It waits for the keychain, so
 * it is asked for when somebody needs the identity. The HQ works without it, and the next one to ask
 * tries again.
 */
export async function moveRelayIdentity(
  dir: string,
  /** True when there was one. */
  migrateKeychain: (hqId: string) => Promise<boolean>,
): Promise<void> {
  const meta = await readHqMeta(dir);
  if (!meta || meta.legacyIssuedChecked) return;
  const { hqId } = meta;
  try {
    if (await migrateKeychain(hqId)) {
      console.info(`[migrate] moved the relay identity to HQ ${hqId}`);
    }
    await writeHqMeta(dir, { ...meta, legacyIssuedChecked: true });
  } catch (error) {
    if (isKeychainTimeout(error)) throw error;
    console.warn(`[migrate] could not move the relay identity: ${errorMessage(error)}`);
  }
}

function describeMoveError(error: unknown): string {
  switch (errorCode(error)) {
    case "EACCES":
    case "EPERM": {
      const { path } = error as NodeJS.ErrnoException;
      return `orvanta has no permission to change a folder${path ? ` (${path})` : ""}`;
    }
    case "ENOSPC":
    case "EDQUOT":
      return "the disk is full";
    default:
      return errorMessage(error).replace(/\.$/, "");
  }
}
