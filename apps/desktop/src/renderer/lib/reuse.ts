import { isRecord } from "../../shared/records.ts";

/**
 * The next value, or the previous one where both tell the same: what is read again without news
 * isn't drawn again. For what crosses the bridge: plain records, lists and values.
 */
export const reuse = <T>(previous: T | undefined, next: T): T =>
  previous !== undefined && isEqual(previous, next) ? previous : next;

/** The next list with the previous one's equal entries, or the previous list itself. */
export function reuseList<T>(previous: readonly T[], next: readonly T[]): readonly T[] {
  const from = sameAtStart(previous, next);
  const news = next.slice(from);
  const rest = news.map((entry, index) => reuse(previous[from + index], entry));
  if (isSameList(previous.slice(from), rest)) return previous;
  return isSameList(news, rest) ? next : next.slice(0, from).concat(rest);
}

/** Whether two lists hold the very same entries. */
export const isSameList = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && sameAtStart(a, b) === a.length;

/** How many entries two lists share before they part: a plain loop, for the longest of them. */
export function sameAtStart<T>(a: readonly T[], b: readonly T[]): number {
  const length = Math.min(a.length, b.length);
  let index = 0;
  while (index < length && a[index] === b[index]) index += 1;
  return index;
}

/** Whether the record holds all that the patch would set. */
export const includes = <T extends object>(record: T | null | undefined, patch: Partial<T>) =>
  !!record && isEqual({ ...record, ...patch }, record);

/** For records, lists and values, as they cross the bridge. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((entry, index) => isEqual(entry, b[index]));
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => Object.hasOwn(b, key) && isEqual(a[key], b[key]))
  );
}
