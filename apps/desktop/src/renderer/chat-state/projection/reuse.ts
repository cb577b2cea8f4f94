import { reuse, reuseList } from "../../lib/reuse.ts";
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
    inputs: reuseEntries(previous.inputs, next.inputs),
    timeline: reuseList(previous.timeline, next.timeline),
  };
}

const reuseEntries = <V>(
  previous: ReadonlyMap<string, V>,
  next: ReadonlyMap<string, V>,
): ReadonlyMap<string, V> =>
  new Map([...next].map(([key, value]) => [key, reuse(previous.get(key), value)]));
