import type {
  ConversationBootstrap,
  ConversationMessage,
  MessagePage,
} from "../../../shared/conversations.ts";
import { projectionFromBootstrap } from "./bootstrap.ts";
import { type BridgeDraft, draftBridges, isReply, registerMessageIdentity } from "./identity.ts";
import {
  type ConversationProjection,
  type LiveSegment,
  type TimelineEntry,
  UNPLACED_ORDINAL,
} from "./model.ts";
import { byOrdinal } from "./order.ts";
import { assistantSegmentFromMessage } from "./segments.ts";
import { assistantTimelineEntry, entryId, messageEntry } from "./timeline.ts";

/** Adds a page of older messages; what the page shows already stays as it is. */
export function prependMessagePage(
  projection: ConversationProjection,
  page: Pick<MessagePage, "items" | "nextCursor">,
): ConversationProjection {
  const identityBridges = draftBridges(projection.identityBridges);
  const messages = new Map(projection.messages);
  const liveSegments = new Map(projection.liveSegments);
  const entries = new Map(projection.timeline.map((entry) => [entryId(entry), entry]));
  const place = (entry: TimelineEntry) => entries.set(entryId(entry), entry);
  const inputIds = new Map(
    [...identityBridges.userMessageIdByInputId].map(([inputId, messageId]) => [messageId, inputId]),
  );

  for (const item of page.items.toSorted(byOrdinal)) {
    const id = canonicalPageMessageId(messages, identityBridges, item);
    const message = mergeHistoryMessage(messages.get(id), { ...item, id });
    messages.set(id, message);
    registerMessageIdentity(identityBridges, message);

    const inputId = inputIds.get(id);
    if (isReply(message)) {
      liveSegments.set(
        id,
        mergeSegment(liveSegments.get(id), assistantSegmentFromMessage(message)),
      );
      place(assistantTimelineEntry(id, message.runId, message.turnId));
    } else if (inputId) {
      place({ kind: "input", inputId, userMessageId: id });
    } else {
      place(messageEntry(id));
    }
  }

  return {
    ...projection,
    messages,
    liveSegments,
    identityBridges,
    timeline: historyFirst([...entries.values()], messages),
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

/** The id under which the page already knows the message. */
function canonicalPageMessageId(
  messages: ReadonlyMap<string, ConversationMessage>,
  bridges: BridgeDraft,
  message: ConversationMessage,
): string {
  const { id, role, runId, turnId, deliveryKind } = message;
  if (isReply(message)) return bridges.assistantMessageIdBySegmentTurnId.get(turnId) ?? id;
  if (role !== "user" || deliveryKind === "steer" || messages.has(id)) return id;
  // Only a message that the HQ had not placed yet can turn out to be this one.
  const started = bridges.userMessageIdByRunId.get(runId);
  return started && messages.get(started)?.ordinal === UNPLACED_ORDINAL ? started : id;
}

function mergeHistoryMessage(
  stored: ConversationMessage | undefined,
  item: ConversationMessage,
): ConversationMessage {
  if (!stored) return item;
  const place = stored.ordinal === UNPLACED_ORDINAL ? item : stored;
  return { ...item, ...stored, ordinal: place.ordinal, createdAt: place.createdAt };
}

const mergeSegment = (live: LiveSegment | undefined, history: LiveSegment): LiveSegment => ({
  ...history,
  ...live,
  events: live?.events.length ? live.events : history.events,
});

/** What the HQ has placed, in its order; then what it hasn't, as it stood. */
function historyFirst(
  timeline: readonly TimelineEntry[],
  messages: ReadonlyMap<string, ConversationMessage>,
): TimelineEntry[] {
  const placed: { entry: TimelineEntry; message: ConversationMessage }[] = [];
  const rest: TimelineEntry[] = [];
  for (const entry of timeline) {
    const message = messages.get(entryId(entry));
    if (message && message.ordinal !== UNPLACED_ORDINAL) placed.push({ entry, message });
    else rest.push(entry);
  }
  placed.sort((a, b) => byOrdinal(a.message, b.message));
  return [...placed.map(({ entry }) => entry), ...rest];
}
