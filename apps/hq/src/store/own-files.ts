import { statSync } from "node:fs";

/**
 * The files that this HQ holds open or in memory, and that nobody else writes. People put backups
 * back and services bring the files of other computers, also while it runs: what it wrote from then
 * on would be lost with the old files, or spoil the new ones.
 */
export interface OwnFiles {
  /** Ends the HQ unless all lie as it left them; the next one reads what lies there by then. */
  check(): void;
  /** From now on, and again after it has put a new file in its place. */
  hold(path: string, readContent: () => string): void;
  /** It wrote into the file, which must still be the same one. Answers its size. */
  wrote(path: string): number;
}

interface HeldFile extends FileState {
  /** What tells the file's content from any other. */
  readonly content: string;
  readonly readContent: () => string;
}

interface FileState {
  readonly place: string;
  readonly size: number;
  readonly writtenAt: number;
}

export function createOwnFiles(onTaken: (path: string) => never = failTaken): OwnFiles {
  const held = new Map<string, HeldFile>();
  return {
    check() {
      for (const [path, file] of held) {
        const now = stateOf(path);
        if (now.place !== file.place || now.size !== file.size) onTaken(path);
        if (now.writtenAt === file.writtenAt) continue;
        // Some file systems tell the time of a write only later, and a mere touch does no harm.
        if (file.readContent() !== file.content) onTaken(path);
        held.set(path, { ...file, ...now });
      }
    },
    hold(path, readContent) {
      held.set(path, { ...stateOf(path), readContent, content: readContent() });
    },
    wrote(path) {
      const file = held.get(path);
      const now = stateOf(path);
      if (file && now.place !== file.place) onTaken(path);
      if (file) held.set(path, { ...file, ...now });
      return now.size;
    },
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
