import { randomInt } from "node:crypto";
import { closeSync, openSync, readSync, statSync } from "node:fs";

/**
 * The database's write-ahead log is a file of its own that doesn't say whose it is: laid beside
 * another copy of the database it would spoil that one. So each state of the database file has a
 * random name. Its log begins with that name and a new one, and tells the name of the next state
 * before it is merged into that. A name and the one before stand in the file's "application id", two
 * bytes each. An odd name tells that there must be a log.
 */
export function nextLink(applicationId: number, needsLog: boolean): number {
  const name = randomInt(1, 0x8000) * 2 + (needsLog ? 1 : 0);
  return ((name & 0xffff) << 16) | (applicationId >>> 16);
}

const HEADER = 100;
const ID_AT = 68;
const LOG_HEADER = 32;
const FRAME_HEADER = 24;

/** Whether the files are one whole set: nothing is missing, and nothing is another copy's. */
export function isWholeSet(path: string): boolean {
  const logSize = sizeOf(`${path}-wal`);
  const header = readWith(path, (read) => read(0, HEADER));
  if (!header) return sizeOf(path) === 0 && logSize === 0;
  // Whatever it is, nothing more will come of it.
  if (!header.toString("latin1").startsWith("SQLite format 3")) return true;
  if (sizeIn(header) > sizeOf(path)) return false;
  const id = header.readInt32BE(ID_AT);
  if (logSize === 0) return (id >>> 16) % 2 === 0;
  return readWith(`${path}-wal`, (read) => isLogOf(id, logSize, read)) ?? false;
}

function isLogOf(id: number, size: number, read: Read): boolean {
  const pageSize = read(0, LOG_HEADER)?.readUInt32BE(8);
  if (!pageSize) return false;
  /** The id in a frame that holds the database's first page. */
  const idAt = (frame: number): number | null => {
    const start = read(LOG_HEADER + frame * (FRAME_HEADER + pageSize), FRAME_HEADER + HEADER);
    return start?.readUInt32BE(0) === 1 ? start.readInt32BE(FRAME_HEADER + ID_AT) : null;
  };
  const first = idAt(0);
  // Older versions wrote no names into it, and began it with any page.
  if (first === null || (first & 0xffff) === id >>> 16) return true;
  // A merge that broke off has left the new name in both.
  let frame = Math.floor((size - LOG_HEADER) / (FRAME_HEADER + pageSize));
  while (frame >= 0 && idAt(frame) !== id) frame -= 1;
  return frame >= 0;
}

/** What the database says of its own size: more than there is while it is being copied. */
function sizeIn(header: Buffer): number {
  const pageSize = header.readUInt16BE(16);
  return header.readUInt32BE(28) * (pageSize === 1 ? 65_536 : pageSize);
}

const sizeOf = (path: string): number => statSync(path, { throwIfNoEntry: false })?.size ?? 0;

/** None where the file is shorter. */
type Read = (at: number, length: number) => Buffer | null;

function readWith<T>(path: string, work: (read: Read) => T): T | null {
  if (sizeOf(path) === 0) return null;
  const file = openSync(path, "r");
  try {
    return work((at, length) => {
      const part = Buffer.alloc(length);
      return readSync(file, part, 0, length, at) === length ? part : null;
    });
  } finally {
    closeSync(file);
  }
}
