import type { ConversationMessage } from "../../../shared/conversations.ts";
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
    messages: reuseEntries(previous.messages, next.messages, reuseMessage),
    inputs: reuseEntries(previous.inputs, next.inputs, reuse),
    timeline: reuseList(previous.timeline, next.timeline),
  };
}

/** Of a reply that the HQ has stored since, only the place and the times are new. */
const reuseMessage = (
  previous: ConversationMessage | undefined,
  next: ConversationMessage,
): ConversationMessage =>
  reuse(previous, { ...next, content: reuse(previous?.content, next.content) });

const reuseEntries = <V>(
  previous: ReadonlyMap<string, V>,
  next: ReadonlyMap<string, V>,
  keep: (previous: V | undefined, next: V) => V,
): ReadonlyMap<string, V> =>
  new Map([...next].map(([key, value]) => [key, keep(previous.get(key), value)]));
