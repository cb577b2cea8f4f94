import type { OriginDetail } from "../../../shared/conversations.ts";
import { textOf } from "../../../shared/records.ts";
import { localClock, localDay } from "../../words/times.ts";
import { truncateText } from "../../words/truncate-text.ts";

/** Why a message stands on the user's side that the user didn't write. */
export interface OriginRow {
  readonly kind: "routine" | "goal" | "wake" | "system";
  readonly label: string;
}

export function originRow(origin: string, detail: OriginDetail | undefined): OriginRow {
  const fields = detail?.kind === origin ? detail : null;
  switch (origin) {
    case "routine": {
      const title = labelPart(fields?.title);
      const clock = localClock(fields?.scheduledFor);
      // Its own chat holds the runs of many days, all at the same hour.
      const time = clock && `${localDay(fields?.scheduledFor)} ${clock}`;
      const label = title ? ["Routine", title, time].filter(Boolean).join(" · ") : "Scheduled run";
      return { kind: "routine", label };
    }
    case "goal": {
      const iteration = Number(fields?.iteration);
      const label = iteration > 0 ? `Goal · iteration ${iteration}` : "Goal";
      return { kind: "goal", label };
    }
    case "wake": {
      const note = labelPart(fields?.note);
      return { kind: "wake", label: note ? `Wake-up · ${note}` : "Wake-up" };
    }
    default:
      return { kind: "system", label: "System message" };
  }
}

export interface AgentOriginDetail {
  readonly fromAgentId: string;
  readonly fromAgentName: string;
  readonly threadId: string;
  readonly messageId: string;
}

export const agentOriginDetail = (detail: OriginDetail | undefined): AgentOriginDetail | null =>
  readDetail(detail, "agent", ["fromAgentId", "fromAgentName", "threadId", "messageId"]);

export interface HandoffOriginDetail {
  readonly fromConversationId: string;
  readonly fromConversationTitle: string;
}

export const handoffOriginDetail = (detail: OriginDetail | undefined): HandoffOriginDetail | null =>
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
  const text = textOf(value).trim();
  if (text.length <= MAX_LABEL_PART) return text || null;
  return `${truncateText(text, MAX_LABEL_PART - 1)}…`;
}
