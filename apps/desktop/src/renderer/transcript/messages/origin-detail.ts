import type { OriginDetail } from "../../../shared/conversations.ts";
import { textOf } from "../../../shared/records.ts";
import { localClock, localDay } from "../../words/times.ts";
import { shorten } from "../../words/truncate-text.ts";

/** Why a message stands on the user's side that the user didn't write. */
export function originLabel(origin: string, detail: OriginDetail | undefined): string {
  const fields = detail?.kind === origin ? detail : null;
  switch (origin) {
    case "routine": {
      const title = labelPart(fields?.title);
      const clock = localClock(fields?.scheduledFor);
      // Its own chat holds the runs of many days, all at the same hour.
      const time = clock && `${localDay(fields?.scheduledFor)} ${clock}`;
      return title ? ["Routine", title, time].filter(Boolean).join(" · ") : "Scheduled run";
    }
    case "goal": {
      const iteration = Number(fields?.iteration);
      return iteration > 0 ? `Goal · iteration ${iteration}` : "Goal";
    }
    case "wake": {
      const note = labelPart(fields?.note);
      return note ? `Wake-up · ${note}` : "Wake-up";
    }
    default:
      return "System message";
  }
}

export const agentOriginDetail = (detail: OriginDetail | undefined) =>
  readDetail(detail, "agent", ["fromAgentId", "fromAgentName", "threadId", "messageId"]);

export const handoffOriginDetail = (detail: OriginDetail | undefined) =>
  readDetail(detail, "handoff", ["fromConversationId", "fromConversationTitle"]);

/** A detail counts only with all of its fields. */
function readDetail<Field extends string>(
  detail: OriginDetail | undefined,
  kind: string,
  fields: readonly Field[],
): Record<Field, string> | null {
  if (detail?.kind !== kind) return null;
  const entries = fields.map((field) => [field, labelPart(detail[field])] as const);
  return entries.every(([, value]) => value !== null)
    ? (Object.fromEntries(entries) as Record<Field, string>)
    : null;
}

const MAX_LABEL_PART = 120;

function labelPart(value: unknown): string | null {
  return shorten(textOf(value).trim(), MAX_LABEL_PART) || null;
}
