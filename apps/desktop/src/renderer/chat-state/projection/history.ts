import type {
  ConversationBootstrap,
  ConversationMessage,
  MessagePage,
} from "../../../shared/conversations.ts";
import { beginsRun, projectionFromBootstrap } from "./bootstrap.ts";
import { type ConversationProjection, type TimelineEntry, UNPLACED_ORDINAL } from "./model.ts";
import { asRead } from "./replies.ts";
import { entryId, inputEntry, messageEntry } from "./timeline.ts";

/** Adds a page of older messages; what the page shows already stays as it is. */
export function prependMessagePage(
  projection: ConversationProjection,
  page: Pick<MessagePage, "items" | "nextCursor">,
): ConversationProjection {
  const messages = new Map(projection.messages);
  const firstMessageIds = new Map(projection.firstMessageIds);
  const entries = new Map(projection.timeline.map((entry) => [entryId(entry), entry]));
  const inputs = new Map(
    [...projection.inputs.values()].map((input) => [input.userMessageId, input]),
  );
  for (const item of page.items) {
    const { id, runId } = item;
    const input = inputs.get(id);
    messages.set(id, mergeHistoryMessage(messages.get(id), asRead(item)));
    entries.set(id, input ? inputEntry(input) : messageEntry(id));
    if (beginsRun(item)) firstMessageIds.set(runId, id);
  }
  const ordinalOf = (entry: TimelineEntry) =>
    messages.get(entryId(entry))?.ordinal ?? UNPLACED_ORDINAL;
  return {
    ...projection,
    messages,
    firstMessageIds,
    // What the HQ has placed, in its order; then what it hasn't, as it stood.
    timeline: [...entries.values()].toSorted((a, b) => ordinalOf(a) - ordinalOf(b)),
    nextCursor: page.nextCursor,
  };
}

/**
 * A fresh read with the older messages that the page has loaded already, unless some are missing between:
 * after a long absence the way back begins at the newest ones.
 */
export function withOlderMessages(
  { messages, nextCursor }: ConversationProjection,
  bootstrap: ConversationBootstrap,
): ConversationProjection {
  const fresh = projectionFromBootstrap(bootstrap);
  const leadsOn = bootstrap.messages.some(
    ({ id, ordinal }) => messages.get(id)?.ordinal === ordinal,
  );
  if (bootstrap.nextCursor === null || !leadsOn) return fresh;
  const first = Math.min(...bootstrap.messages.map(({ ordinal }) => ordinal));
  const items = [...messages.values()].filter(({ ordinal }) => ordinal < first);
  return items.length === 0 ? fresh : prependMessagePage(fresh, { items, nextCursor });
}

function mergeHistoryMessage(
  stored: ConversationMessage | undefined,
  item: ConversationMessage,
): ConversationMessage {
  if (!stored) return item;
  const place = stored.ordinal === UNPLACED_ORDINAL ? item : stored;
  return { ...item, ...stored, ordinal: place.ordinal, createdAt: place.createdAt };
}
