import { chmod, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { flushFolder, replaceFile } from "../../lib/atomic-file.ts";
import { exists } from "../../lib/files.ts";

/** In the application's folder. */
export const SECURE_STORE_DIR = "secure-store";
/** Beside it: this profile has once kept a secret there. */
export const SECURE_STORE_MARKER = "secure-store-marker.json";
/** Beside it, while an unlock is under way. */
export const RECOVERY_JOURNAL = "secure-store-recovery.json";

/** In the store's folder. */
export const KEY_FILE = "enclave-key.json";
export const SECRETS_FILE = "secrets.v1.enc";
export const FILE_STORE_FILE = "file-secrets.json";

/** In doubt it is: nothing new may take the place of what merely can't be seen. */
export const isPresent = (path: string): Promise<boolean> => exists(path).catch(() => true);

export const writePrivateJson = (path: string, value: object): Promise<void> =>
  replaceFile(path, JSON.stringify(value), { mode: 0o600 });

/** For the owner's eyes only, and on the disk when it resolves. */
export async function writeAtomic(path: string, content: string | Uint8Array): Promise<void> {
  const dir = dirname(path);
  await mkdir(dir, { recursive: true, mode: 0o700 });
  await chmod(dir, 0o700);
  await replaceFile(path, content, { mode: 0o600 });
  await flushFolder(dir);
}
