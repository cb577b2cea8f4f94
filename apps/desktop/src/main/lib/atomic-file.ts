import { randomUUID } from "node:crypto";
import { constants, copyFile, link, open, readdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const RENAME_ATTEMPTS = 10;
const RENAME_PAUSE_MS = 50;

interface FileOptions {
  readonly mode?: number;
  readonly flush?: boolean;
}

/**
 * Replaces a file through an exclusive, flushed temporary file, so that a crash leaves either the
 * old content or the new one.
 */
export function replaceFile(
  path: string,
  content: string | Uint8Array,
  options?: FileOptions,
): Promise<void> {
  return throughTemporaryFile(path, content, options, (temporary) =>
    renamePatiently(temporary, path),
  );
}

/** Writes a file that nobody has written yet: of several writers exactly one gets true. */
export function createFileOnce(
  path: string,
  text: string,
  options?: FileOptions,
): Promise<boolean> {
  return throughTemporaryFile(path, text, options, async (temporary) => {
    try {
      // Some network drives and memory cards know no links.
      return await isFirst(link(temporary, path)).catch(() =>
        isFirst(copyFile(temporary, path, constants.COPYFILE_EXCL)),
      );
    } finally {
      // On Windows it stays while a virus scanner looks at it, and the file is there all the same.
      await rm(temporary, { force: true }).catch(() => undefined);
    }
  });
}

const isFirst = (creation: Promise<void>): Promise<boolean> =>
  creation.then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === "EEXIST") return false;
      throw error;
    },
  );

/** Puts the folder's list of names on the disk, so that a rename in it survives a power cut. */
export async function flushFolder(dir: string): Promise<void> {
  // Windows can't open a folder.
  if (process.platform === "win32") return;
  const folder = await open(dir);
  try {
    await folder.sync();
  } finally {
    await folder.close();
  }
}

/** Removes what a crash left of a replacement of this file. Never fails. */
export async function removeTemporaryFiles(path: string): Promise<void> {
  const names = await readdir(dirname(path)).catch(() => []);
  const left = names.filter(
    (name) => /^(.+)\.[0-9a-f-]{36}\.tmp$/.exec(name)?.[1] === basename(path),
  );
  await Promise.allSettled(left.map((name) => rm(join(dirname(path), name))));
}

/** On Windows a virus scanner or an index may hold a file, or one in a folder, for a moment. */
export async function renamePatiently(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await rename(from, to);
    } catch (error) {
      const isHeld = /^(EPERM|EACCES|EBUSY)$/.test((error as NodeJS.ErrnoException).code ?? "");
      if (process.platform !== "win32" || !isHeld || attempt === RENAME_ATTEMPTS) throw error;
    }
    await sleep(attempt * RENAME_PAUSE_MS);
  }
}

async function throughTemporaryFile<T>(
  path: string,
  content: string | Uint8Array,
  options: FileOptions = {},
  publish: (temporary: string) => Promise<T>,
): Promise<T> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "wx", options.mode);
    try {
      await file.writeFile(content);
      if (options.flush !== false) await file.sync();
    } finally {
      await file.close();
    }
    return await publish(temporary);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}
