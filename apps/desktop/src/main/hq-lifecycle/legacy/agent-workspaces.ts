import { lstat, readdir, readFile, stat } from "node:fs/promises";
import { basename, dirname, join, sep } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { errorCode, exists, unlessMissing } from "../../lib/files.ts";

export interface Relocation {
  readonly from: string;
  readonly to: string;
}

/** The path after the first of these relocations that took it along. */
export function remapPrefix(path: string, relocations: readonly Relocation[]): string {
  const moved = relocations.find(({ from }) => isWithin(path, from));
  return moved ? moved.to + path.slice(moved.from.length) : path;
}

/**
 * Points the agents at the workspaces that have left these roots, by what is on the disk now: so it
 * also makes up for a start that ended before it got here.
 */
export async function rewriteAgentWorkspaces(
  file: string,
  roots: readonly Relocation[],
): Promise<void> {
  const relocations = (await Promise.all(roots.map(completedRelocations))).flat();
  await rewriteWorkspaces(file, async (path) =>
    remapPrefix(await selectedWorkspace(path, roots, relocations), relocations),
  );
}

/**
 * Changes every workspace in a file of agents; one that can't be understood is left alone. True when a
 * path changed.
 */
export async function rewriteWorkspaces(
  file: string,
  rewrite: (path: string) => string | Promise<string>,
): Promise<boolean> {
  const walk = async (value: unknown, name?: string): Promise<unknown> => {
    if (name === "workspace" && typeof value === "string") return rewrite(value);
    if (Array.isArray(value)) return Promise.all(value.map((item) => walk(item)));
    if (!isRecord(value)) return value;
    const members = Object.entries(value).map(async ([key, item]) => [key, await walk(item, key)]);
    return Object.fromEntries(await Promise.all(members));
  };
  const before = parseJson(await unlessMissing(readFile(file, "utf8")));
  const after = await walk(before);
  if (isDeepStrictEqual(after, before)) return false;
  const { mode } = await stat(file);
  await replaceFile(file, `${JSON.stringify(after, null, 2)}\n`, { mode: mode & 0o777 });
  return true;
}

const isWithin = (path: string, folder: string) => path === folder || path.startsWith(folder + sep);

/** What stayed behind, because its name was taken, isn't among them. */
async function completedRelocations({ from, to }: Relocation): Promise<Relocation[]> {
  if (!(await exists(to))) return [];
  if (!(await exists(from))) return [{ from, to }];
  const left = new Set(await readdir(from));
  return (await readdir(to))
    .filter((name) => !left.has(name))
    .map((name) => ({ from: join(from, name), to: join(to, name) }));
}

/**
 * The folder that a path with ".." meant. Where only some entries of a root moved, the way there
 * and the folder itself may have parted.
 */
async function selectedWorkspace(
  path: string,
  roots: readonly Relocation[],
  relocations: readonly Relocation[],
): Promise<string> {
  const root = roots.find(({ from }) => isWithin(path, from))?.from;
  if (!root || relocations.some(({ from }) => from === root)) return path;
  const steps = path.slice(root.length).split(sep).filter(Boolean);
  if (!steps.includes("..")) return path;

  let here = root;
  for (const step of steps.slice(0, -1)) {
    here = step === ".." ? dirname(here) : join(here, step);
    if (!isWithin(here, root)) return path;
    // Behind a link, ".." leads somewhere else.
    if (step !== ".." && !(await isRealFolder(here, relocations))) return path;
  }
  return join(here, basename(path));
}

async function isRealFolder(path: string, relocations: readonly Relocation[]): Promise<boolean> {
  const entry = await lstat(path)
    .catch((error) =>
      errorCode(error) === "ENOENT" ? lstat(remapPrefix(path, relocations)) : null,
    )
    .catch(() => null);
  return entry?.isDirectory() ?? false;
}
