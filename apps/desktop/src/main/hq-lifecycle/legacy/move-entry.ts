import { cp, lstat, mkdir, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { flushFolder, renamePatiently } from "../../lib/atomic-file.ts";
import { errorCode, exists as isThere } from "../../lib/files.ts";
import type { Relocation } from "./agent-workspaces.ts";

/** Behind the name of a copy that may not be whole yet. */
const COPYING = ".migrating";
/** Behind the name of a source whose copy is whole. */
const COPIED = ".migrated";

/** What lies in a folder, and what a broken-off move had already copied from it. */
export const entriesOf = async (dir: string): Promise<string[]> => [
  ...new Set(
    (await readdir(dir)).map((name) =>
      name.endsWith(COPIED) ? name.slice(0, -COPIED.length) : name,
    ),
  ),
];

export const isLeft = async (path: string): Promise<boolean> =>
  (await exists(path)) || (await exists(path + COPIED));

/** What would take the place of something else stays where it is. */
export const isDue = async ({ from, to }: Relocation): Promise<boolean> =>
  (await exists(from + COPIED)) || ((await exists(from)) && !(await exists(to)));

/**
 * To another disk it goes as a copy. The source is renamed once that is whole, so that the next
 * start can tell how far a move got that was broken off.
 */
export async function moveEntry({ from, to }: Relocation): Promise<void> {
  if (!(await exists(from + COPIED))) {
    await mkdir(dirname(to), { recursive: true });
    try {
      return await renamePatiently(from, to);
    } catch (error) {
      if (errorCode(error) !== "EXDEV") throw error;
    }
    await copy(from, to + COPYING);
    await renamePatiently(from, from + COPIED);
  }
  try {
    // Fails without the copy, and then the source stays.
    if ((await exists(to + COPYING)) || !(await exists(to)))
      await renamePatiently(to + COPYING, to);
  } catch (error) {
    // The source gets its own name back: without the move it is still in use.
    if (!(await exists(from))) await renamePatiently(from + COPIED, from).catch(() => undefined);
    throw error;
  }
  await rm(from + COPIED, { recursive: true, force: true });
}

async function copy(from: string, to: string): Promise<void> {
  const remove = () => rm(to, { recursive: true, force: true });
  await remove();
  try {
    await cp(from, to, {
      recursive: true,
      verbatimSymlinks: true,
      preserveTimestamps: true,
      filter: isCopied,
    });
    await assertWhole(from, to);
  } catch (error) {
    // Half a copy would keep a full disk full.
    await remove().catch(() => undefined);
    throw error;
  }
}

/** Programs leave sockets behind, which can't be copied and mean nothing without them. */
async function isCopied(path: string): Promise<boolean> {
  const entry = await lstat(path);
  return entry.isDirectory() || entry.isFile() || entry.isSymbolicLink();
}

/** Also that it is on the disk, and not only on its way there. */
async function assertWhole(from: string, copy: string): Promise<void> {
  const source = await lstat(from);
  if (source.isDirectory()) {
    for (const name of await readdir(from)) await assertWhole(join(from, name), join(copy, name));
  } else if (!source.isFile()) {
    return;
  } else if ((await lstat(copy)).size !== source.size) {
    throw new Error(`${from} changed while it was copied`);
  }
  await flushFolder(copy);
}

/** Below a file there is nothing. */
const exists = (path: string): Promise<boolean> =>
  isThere(path).catch((error) => {
    if (errorCode(error) === "ENOTDIR") return false;
    throw error;
  });
