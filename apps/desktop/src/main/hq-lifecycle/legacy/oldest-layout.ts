import { existsSync } from "node:fs";
import { cp, mkdir, readdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "../../lib/error-message.ts";
import { errorCode, unlessMissing } from "../../lib/file-errors.ts";
import { type Relocation, remapPrefix, rewriteWorkspaces } from "./agent-workspaces.ts";
import type { OldestLayout } from "./legacy-paths.ts";

const DESKTOP_ITEMS = ["settings.json", "conversations", "gateway-state.json"];

/** Behind the name of a copy that may not be whole yet. */
const COPYING = ".migrating";
/** Behind the name of a source whose copy is whole. */
const COPIED = ".migrated";

interface Item extends Relocation {
  readonly name: string;
}

export interface LayoutMigration {
  /** Nothing moved, because the HQ of that time still works there. */
  readonly hqRunning: boolean;
  readonly moved: readonly string[];
  readonly notes: readonly string[];
}

/** Gathers the folders of the very first versions in the legacy home. It overwrites nothing. */
export async function migrateLegacyLayout(deps: {
  readonly source: OldestLayout;
  readonly legacyHome: string;
  readonly isRunning: (desktop: string) => Promise<boolean>;
}): Promise<LayoutMigration> {
  const { source, legacyHome } = deps;
  const hqItems = (["gateway", "workspaces"] as const).map((name) => ({
    name,
    from: source[name],
    to: join(legacyHome, name),
  }));
  const desktopDue = (await desktopItems(source.desktop, legacyHome)).filter(isDue);
  const due = [...hqItems.filter(isDue), ...desktopDue];
  if (hqItems.some(isDue) && (await deps.isRunning(source.desktop))) {
    return { hqRunning: true, moved: [], notes: [] };
  }

  const moved: string[] = [];
  const failures: string[] = [];
  for (const item of due) {
    try {
      await move(item);
      moved.push(`${item.name}: ${item.from} -> ${item.to}`);
    } catch (error) {
      // Once the HQ's data has moved, no later start comes back here: the rest must follow now.
      if (item.name === "gateway") throw error;
      failures.push(`failed: ${errorMessage(error)}`);
    }
  }

  // Also for what an earlier start moved, which may have ended before it got here.
  const done = hqItems.filter(({ from, to }) => !existsSync(from) && existsSync(to));
  const agents = join(legacyHome, "gateway", "agents.json");
  if (done.length > 0 && (await rewriteWorkspaces(agents, (path) => remapPrefix(path, done)))) {
    moved.push("agents.json: rewrote workspace paths to the new layout");
  }

  const note = `Legacy files may remain at ${source.desktop} (old secrets, caches, etc.) and are safe to delete.`;
  const isSafeToDelete = desktopDue.length > 0 && failures.length === 0;
  return { hqRunning: false, moved, notes: isSafeToDelete ? [note] : failures };
}

async function desktopItems(desktop: string, legacyHome: string): Promise<Item[]> {
  const logs = (await unlessMissing(readdir(join(desktop, "logs")))) ?? [];
  const logNames = logs.map((name) =>
    name.endsWith(COPIED) ? name.slice(0, -COPIED.length) : name,
  );
  return [
    ...DESKTOP_ITEMS.map((name) => ({ name: `desktop/${name}`, from: join(desktop, name) })),
    ...[...new Set(logNames)].map((name) => ({
      name: `logs/${name}`,
      from: join(desktop, "logs", name),
    })),
  ].map((item) => ({ ...item, to: join(legacyHome, item.name) }));
}

const isDue = ({ from, to }: Item) =>
  existsSync(from + COPIED) || (existsSync(from) && !existsSync(to));

/**
 * To another disk it goes as a copy. The source is renamed once that is whole, so that the next
 * start can tell how far a move got that was broken off.
 */
async function move({ from, to }: Item): Promise<void> {
  if (!existsSync(from + COPIED)) {
    await mkdir(dirname(to), { recursive: true });
    try {
      return await rename(from, to);
    } catch (error) {
      if (errorCode(error) !== "EXDEV") throw error;
    }
    await rm(to + COPYING, { recursive: true, force: true });
    await cp(from, to + COPYING, {
      recursive: true,
      verbatimSymlinks: true,
      preserveTimestamps: true,
    });
    await rename(from, from + COPIED);
  }
  // Fails without the copy, and then the source stays.
  if (existsSync(to + COPYING) || !existsSync(to)) await rename(to + COPYING, to);
  await rm(from + COPIED, { recursive: true, force: true });
}
