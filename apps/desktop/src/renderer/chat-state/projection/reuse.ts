import { isRecord } from "../../../shared/records.ts";
import type { ConversationProjection } from "./model.ts";

/**
 * Reading a conversation again makes every record anew. What hasn't changed keeps its identity, so
 * that a finished message isn't drawn again.
 */
export function reuseUnchanged(
  previous: ConversationProjection,
  next: ConversationProjection,
): ConversationProjection {
  return {
    ...next,
    messages: reuseEntries(previous.messages, next.messages),
    liveSegments: reuseEntries(previous.liveSegments, next.liveSegments),
    inputs: reuseEntries(previous.inputs, next.inputs),
    timeline: reuseList(previous.timeline, next.timeline),
    queueOrder: reuseList(previous.queueOrder, next.queueOrder),
  };
}

const reuseEntries = <V>(
  previous: ReadonlyMap<string, V>,
  next: ReadonlyMap<string, V>,
): ReadonlyMap<string, V> =>
  new Map([...next].map(([key, value]) => [key, reuse(previous.get(key), value)]));

/** The next list with the previous one's equal entries, or the previous list itself. */
export function reuseList<T>(previous: readonly T[], next: readonly T[]): readonly T[] {
  const list = next.map((entry, index) => reuse(previous[index], entry));
  const isSame = previous.length === list.length && list.every((entry, i) => entry === previous[i]);
  return isSame ? previous : list;
}

const reuse = <T>(previous: T | undefined, next: T): T =>
  previous !== undefined && isEqual(previous, next) ? previous : next;

/** Of what crosses the bridge: plain records, lists and values. */
function isEqual(a: unknown, b: unknown): boolean {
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
