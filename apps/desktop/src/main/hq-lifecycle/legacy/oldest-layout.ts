/*
 * Moves what the oldest layout kept in its separate folders into the legacy home, entry by entry.
 * What is due is worked out before anything moves, so a running HQ can still stop the whole run.
 * Gateway and workspaces go ahead of the desktop's entries, and the paths in agents.json are
 * remapped last.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "../../lib/error-message.ts";
import { type Relocation, remapPrefix, rewriteWorkspaces } from "./agent-workspaces.ts";
import { OlderHqRunsError } from "./legacy-hq.ts";
import type { OldestLayout } from "./legacy-paths.ts";
import { entriesOf, isDue, moveEntry } from "./move-entry.ts";

const DESKTOP_ITEMS = ["settings.json", "conversations", "gateway-state.json"];
const SETTINGS = "desktop/settings.json";

interface Item extends Relocation {
  /**
   * For desktop entries also the path below the legacy home, and compared with SETTINGS to tell
   * which failure ends the run.
   */
  readonly name: string;
}

/** Gathers the folders of the very first versions in the legacy home. It overwrites nothing. */
export async function migrateLegacyLayout(deps: {
  readonly source: OldestLayout;
  readonly legacyHome: string;
  readonly isRunning: (desktop: string) => Promise<boolean>;
}): Promise<void> {
  const { source, legacyHome } = deps;
  const hqItems = (["gateway", "workspaces"] as const).map((name) => ({
    name,
    from: source[name],
    to: join(legacyHome, name),
  }));
  const hqDue = await whatIsDue(hqItems);
  const desktopDue = await whatIsDue(await desktopItems(source.desktop, legacyHome));
  // Asked only when gateway or workspaces are due; desktop entries alone move even beside a
  // running HQ.
  if (hqDue.length > 0 && (await deps.isRunning(source.desktop))) throw new OlderHqRunsError();

  const log = (line: string) => console.info(`[migrate] ${line}`);
  let isSafeToDelete = desktopDue.length > 0;
  for (const item of [...hqDue, ...desktopDue]) {
    try {
      await moveEntry(item);
      log(`${item.name}: ${item.from} -> ${item.to}`);
    } catch (error) {
      // Without these the user would seem to be new here. The rest is no reason to wait.
      if (item.name === "gateway" || item.name === SETTINGS) throw error;
      log(`failed: ${errorMessage(error)}`);
      isSafeToDelete = false;
    }
  }

  // Also for what an earlier start moved, which may have ended before it got here.
  const done = hqItems.filter(({ from, to }) => !existsSync(from) && existsSync(to));
  const agents = join(legacyHome, "gateway", "agents.json");
  // A workspaces folder that failed to move still has its source, so it is not in `done` and its
  // paths stay as they are.
  if (done.length > 0 && (await rewriteWorkspaces(agents, (path) => remapPrefix(path, done)))) {
    log("agents.json: rewrote workspace paths to the new layout");
  }
  if (isSafeToDelete) {
    log(
      `Legacy files may remain at ${source.desktop} (old secrets, caches, etc.) and are safe to delete.`,
    );
  }
}

async function desktopItems(desktop: string, legacyHome: string): Promise<Item[]> {
  const logs = join(desktop, "logs");
  // Logs move one by one, so a logs folder already in the legacy home holds back only names it has
  // itself.
  const logNames = existsSync(logs) ? await entriesOf(logs) : [];
  return [
    ...DESKTOP_ITEMS.map((name) => ({ name: `desktop/${name}`, from: join(desktop, name) })),
    ...logNames.map((name) => ({ name: `logs/${name}`, from: join(logs, name) })),
  ].map((item) => ({ ...item, to: join(legacyHome, item.name) }));
}

async function whatIsDue(items: readonly Item[]): Promise<Item[]> {
  // Filter can't wait for a promise, so the answers are gathered first, in the order of the items.
  const due = await Promise.all(items.map(isDue));
  return items.filter((_, index) => due[index]);
}
