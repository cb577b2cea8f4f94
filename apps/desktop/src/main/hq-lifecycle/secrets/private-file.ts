/*
 * Keeps the secrets as plain JSON in one file of the store's folder. Loading checks the folder,
 * then the file, then the format, and something of the wrong kind throws a `damaged` error with
 * its own code. Only a missing folder or file may count as an empty store, and a rejection by
 * `allowEmpty` stops even that.
 */
import { constants } from "node:fs";
import { lstat, open } from "node:fs/promises";
import { join } from "node:path";
import { parseJson } from "../../../shared/records.ts";
import { errorCode, unlessMissing } from "../../lib/files.ts";
import { type AllowEmpty, isSecrets, type SecretFile } from "./secret-file.ts";
import { damaged } from "./store-errors.ts";
import { FILE_STORE_FILE, writeAtomic } from "./store-files.ts";

/** The secure store without a Secure Enclave: in the clear, and kept by the file's mode alone. */
export function createPrivateFile(dir: string, allowEmpty: AllowEmpty): SecretFile {
  const path = join(dir, FILE_STORE_FILE);
  return {
    async load() {
      const text = (await realFolderExists(dir)) ? await readRegularFile(path) : null;
      if (text === null) {
        await allowEmpty(false);
        return {};
      }
      const secrets = parseJson(text);
      if (!isSecrets(secrets)) throw damaged("file_format");
      return secrets;
    },
    save: (secrets) => writeAtomic(path, JSON.stringify(secrets)),
  };
}

async function realFolderExists(dir: string): Promise<boolean> {
  // `lstat` doesn't follow links, so a link to a folder is "folder_kind" too.
  const entry = await unlessMissing(lstat(dir));
  if (entry && !entry.isDirectory()) throw damaged("folder_kind");
  return entry !== null;
}

async function readRegularFile(path: string): Promise<string | null> {
  // Opening a pipe would wait for a writer.
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;
  const file = await unlessMissing(open(path, flags)).catch((error: unknown) => {
    throw errorCode(error) === "ELOOP" ? damaged("file_symlink") : error;
  });
  if (!file) return null;
  try {
    // Asks the open handle and not the path, so the check and the read concern the same file even
    // if the path is replaced in between.
    if (!(await file.stat()).isFile()) throw damaged("file_kind");
    return await file.readFile("utf8");
  } finally {
    await file.close();
  }
}
