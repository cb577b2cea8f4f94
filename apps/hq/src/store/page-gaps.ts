import { readSync, writeSync } from "node:fs";

/** Pages with records begin with one of these kinds, and all others with a 0. */
const LIST_STARTS: Readonly<Record<number, number>> = { 2: 12, 5: 12, 10: 8, 13: 8 };
/** Windows lets nobody read the page that begins here, since the database's lock lies there. */
const LOCK_AT = 2 ** 30;

/**
 * The database overwrites what is deleted, but not the copies that stay behind where records have
 * moved. They lie in a page between the list of its records and the first one, which is nothing to the
 * database: so it can be emptied in the file, while no log holds a newer page.
 */
export function emptyGaps(file: number, pageBytes: number, pages: Iterable<number>): void {
  const page = Buffer.alloc(pageBytes);
  const empty = Buffer.alloc(pageBytes);
  for (const number of pages) {
    const at = (number - 1) * pageBytes;
    if (at === LOCK_AT) continue;
    readSync(file, page, 0, pageBytes, at);
    // The first page begins with the header of the file.
    const header = number === 1 ? 100 : 0;
    const listStart = LIST_STARTS[page[header] ?? 0];
    if (listStart === undefined) continue;
    const start = header + listStart + 2 * page.readUInt16BE(header + 3);
    const end = page.readUInt16BE(header + 5) || pageBytes;
    // A damaged page has none that makes sense, and is the database's to tell of.
    if (end <= start || page.compare(empty, 0, end - start, start, end) === 0) continue;
    writeSync(file, empty, 0, end - start, at + start);
  }
}

const LOG_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;

/** Those that are written when the log is merged. */
export function pagesInLog(log: number, pageBytes: number): ReadonlySet<number> {
  const pages = new Set<number>();
  const number = Buffer.alloc(4);
  let at = LOG_HEADER_BYTES;
  while (readSync(log, number, 0, 4, at) === 4) {
    pages.add(number.readUInt32BE());
    at += FRAME_HEADER_BYTES + pageBytes;
  }
  return pages;
}
