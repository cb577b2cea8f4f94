import { randomUUID } from "node:crypto";
import { link, open, rename, rm } from "node:fs/promises";

interface FileOptions {
  readonly mode?: number;
  readonly flush?: boolean;
}

/**
 * Replaces a file through an exclusive, flushed temporary file, so that a crash leaves either the
 * old text or the new one.
 */
export function replaceFile(path: string, text: string, options?: FileOptions): Promise<void> {
  return throughTemporaryFile(path, text, options, (temporary) => rename(temporary, path));
}

/** Writes a file that nobody has written yet: of several writers exactly one gets true. */
export function createFileOnce(
  path: string,
  text: string,
  options?: FileOptions,
): Promise<boolean> {
  return throughTemporaryFile(path, text, options, async (temporary) => {
    try {
      await link(temporary, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      return false;
    } finally {
      await rm(temporary, { force: true });
    }
    return true;
  });
}

async function throughTemporaryFile<T>(
  path: string,
  text: string,
  options: FileOptions = {},
  publish: (temporary: string) => Promise<T>,
): Promise<T> {
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, "wx", options.mode);
    try {
      await file.writeFile(text);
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
