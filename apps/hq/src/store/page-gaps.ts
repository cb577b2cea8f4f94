import { readSync, writeSync } from "node:fs";

const PAGE_BYTES = 4096;
/** At 1 GB, without any content. Windows lets nobody read it, since the database's lock lies there. */
const LOCK_PAGE = 2 ** 30 / PAGE_BYTES + 1;
const EMPTY = Buffer.alloc(PAGE_BYTES);
/** Pages with records begin with one of these kinds, and all others with a 0. */
const LIST_STARTS: Readonly<Record<number, number>> = { 2: 12, 5: 12, 10: 8, 13: 8 };

/**
 * The database overwrites what is deleted, but not the copies that stay behind where records have
 * moved. They lie in a page between the list of its records and the first one, which is nothing to the
 * database: so it can be emptied in the file, while no log holds a newer page.
 */
export function emptyGaps(file: number, pages: Iterable<number>): void {
  const page = Buffer.alloc(PAGE_BYTES);
  for (const number of pages) {
    if (number === LOCK_PAGE) continue;
    const at = (number - 1) * PAGE_BYTES;
    readSync(file, page, 0, PAGE_BYTES, at);
    // The first page begins with the header of the file.
    const header = number === 1 ? 100 : 0;
    const listStart = LIST_STARTS[page[header] ?? 0];
    if (listStart === undefined) continue;
    const start = header + listStart + 2 * page.readUInt16BE(header + 3);
    const end = page.readUInt16BE(header + 5);
    if (page.compare(EMPTY, 0, end - start, start, end) === 0) continue;
    writeSync(file, EMPTY, 0, end - start, at + start);
  }
}

const LOG_HEADER_BYTES = 32;
const FRAME_HEADER_BYTES = 24;

/** Those that are written when the log is merged. */
export function pagesInLog(log: number): ReadonlySet<number> {
  const pages = new Set<number>();
  const number = Buffer.alloc(4);
  let at = LOG_HEADER_BYTES;
  while (readSync(log, number, 0, 4, at) === 4) {
    pages.add(number.readUInt32BE());
    at += FRAME_HEADER_BYTES + PAGE_BYTES;
  }
  return pages;
}
