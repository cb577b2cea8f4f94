import { statSync } from "node:fs";

/**
 * The files that this HQ holds open or in memory, and that nobody else writes. People put backups
 * back and services bring the files of other computers, also while it runs: what it wrote from then
 * on would be lost with the old files, or spoil the new ones.
 */
export interface OwnFiles {
  /** Ends the HQ unless all lie as it left them; the next one reads what lies there by then. */
  check(): void;
  /** It wrote into the file, which must still be the same one. Answers its size. */
  wrote(path: string): number;
  /** It put a new file in its place. */
  replaced(path: string): void;
}

interface FileState {
  readonly place: string;
  readonly size: number;
  readonly writtenAt: number;
}

export function createOwnFiles(onTaken: (path: string) => never = failTaken): OwnFiles {
  const left = new Map<string, FileState>();
  return {
    check() {
      for (const [path, { place, size, writtenAt }] of left) {
        const now = stateOf(path);
        const isAsLeft = now.place === place && now.size === size && now.writtenAt === writtenAt;
        if (!isAsLeft) onTaken(path);
      }
    },
    wrote(path) {
      const now = stateOf(path);
      if (now.place !== (left.get(path) ?? now).place) onTaken(path);
      left.set(path, now);
      return now.size;
    },
    replaced: (path) => void left.set(path, stateOf(path)),
  };
}

function failTaken(path: string): never {
  throw new Error(`${path} was replaced`);
}

function stateOf(path: string): FileState {
  const stat = statSync(path, { throwIfNoEntry: false });
  if (!stat) return { place: "", size: 0, writtenAt: 0 };
  const { dev, ino, size, mtimeMs } = stat;
  // Windows notes the time of a write some time later, while a file stays open.
  return { place: `${dev} ${ino}`, size, writtenAt: process.platform === "win32" ? 0 : mtimeMs };
}
