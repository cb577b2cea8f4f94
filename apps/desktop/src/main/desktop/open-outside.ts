import { existsSync } from "node:fs";
import { mkdir, stat } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { bounded } from "../lib/in-background.ts";

/** On Linux Electron starts the file manager, and never answers. */
const ANSWER_MS = 1000;

interface Opener {
  openExternal: (address: string) => Promise<void>;
  /** Answers what went wrong, or nothing. */
  openPath: (path: string) => Promise<string>;
}

/** For pages. Of files only the HQ's logs folder is opened. */
export async function openAddress(
  address: string,
  logsFolder: string,
  shell: Opener,
): Promise<void> {
  if (!mayOpen(address, logsFolder)) throw new Error("orvanta can't open this address.");
  if (!address.startsWith("file:")) return openProgram(address, shell);
  // An HQ that never ran here has written none yet. Its own folder, which may be away, isn't made.
  await mkdir(logsFolder).catch(() => undefined);
  // By its path: in an address Windows misreads every letter beyond ASCII, as in a user's name.
  await openPath(logsFolder, shell);
}

/** The page says why nothing has opened, and the system names only a long address. */
export async function openProgram(
  address: string,
  shell: Pick<Opener, "openExternal">,
): Promise<void> {
  await shell.openExternal(address).catch((cause) => {
    const program = address.startsWith("mailto:") ? "mail program" : "browser";
    const remedy = `Choose a default ${program} in your system's settings, then try again.`;
    throw new Error(`No ${program} opened. ${remedy}`, { cause });
  });
}

async function openPath(path: string, shell: Pick<Opener, "openPath">): Promise<void> {
  const failure = await bounded(() => shell.openPath(path), "", ANSWER_MS);
  if (failure) throw new Error(failure);
}

function mayOpen(address: string, logsFolder: string): boolean {
  const url = URL.parse(address);
  switch (url?.protocol) {
    case "http:":
    case "https:":
    case "mailto:":
      return true;
    case "file:":
      return pathOf(url) === logsFolder;
    default:
      return false;
  }
}

function pathOf(url: URL): string | undefined {
  try {
    return resolve(fileURLToPath(url));
  } catch {
    return undefined;
  }
}

/**
 * Opens a folder, made first when it is missing. The path may come from an agent's configuration,
 * and the system starts programs that way: only a plain folder is opened.
 */
export async function openFolder(
  path: string,
  shell: Pick<Opener, "openPath"> & { showItemInFolder: (path: string) => void },
  platform = process.platform,
): Promise<void> {
  // Even a look at another computer's folder makes Windows sign in there.
  if (/^[\\/]{2}/.test(path)) throw new Error("orvanta can only open folders on this computer.");
  if (!isAbsolute(path)) throw new Error("orvanta needs the full path of the folder to open it.");
  if (!existsSync(path)) await mkdir(path, { recursive: true });
  if (!(await stat(path)).isDirectory()) {
    throw new Error("This is a file. orvanta can only open folders here.");
  }
  const isProgram = platform === "darwin" && existsSync(join(path, "Contents"));
  if (isProgram) return shell.showItemInFolder(path);
  await openPath(path, shell);
}
