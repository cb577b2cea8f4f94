import type {
  AutonomyStatus,
  GoalRecord,
  GoalSnapshot,
  NeedsYouItem,
  RoutineRecord,
  RoutineRun,
  RoutineSchedule,
  ThreadDetail,
  ThreadMessageRecord,
  ThreadPage,
  ThreadRecord,
} from "../../../../shared/work.ts";
import {
  byKind,
  flag,
  list,
  number,
  optional,
  orElse,
  orNull,
  record,
  shownText,
  text,
  wholeList,
} from "../../../lib/reader.ts";

const textOrNull = orElse(orNull(text), null);

export const needsYou = record<{ readonly items: NeedsYouItem[] }>({
  items: list(
    record<NeedsYouItem>({
      id: text,
      kind: text,
      agentId: text,
      agentName: orElse(shownText, ""),
      conversationId: optional(text),
      title: orElse(shownText, ""),
      createdAt: orElse(text, ""),
      ref: orElse(
        record<NeedsYouItem["ref"]>({
          threadId: optional(text),
          routineId: optional(text),
          toolCallId: optional(text),
          actionId: optional(text),
        }),
        {},
      ),
    }),
    "id",
  ),
});

export const autonomy = record<AutonomyStatus>({
  dailyLimitUsd: number,
  dailyLimitTokens: number,
  usage: record<AutonomyStatus["usage"]>({
    usdEstimate: number,
    noCostTokens: number,
    turns: orElse(number, 0),
  }),
  resetsAt: orElse(text, ""),
  limitReached: flag,
});

export const thread = record<ThreadRecord>({
  id: text,
  state: text,
  pausedReason: textOrNull,
  participants: list(
    record<ThreadRecord["participants"][number]>({
      agentId: text,
      agentName: orElse(text, ""),
      conversationId: orElse(text, ""),
    }),
  ),
  messageCount: orElse(number, 0),
});

export const threadPage = record<ThreadPage>({ items: list(thread, "id"), nextCursor: textOrNull });

export const threadDetail = record<ThreadDetail>({
  thread,
  messages: list(
    record<ThreadMessageRecord>({
      id: text,
      fromAgentId: text,
      fromAgentName: orElse(text, ""),
      toAgentId: text,
      toAgentName: orElse(text, ""),
      fromConversationId: optional(text),
      toConversationId: optional(text),
      body: text,
      status: orElse(text, ""),
      reason: optional(text),
      createdAt: orElse(text, ""),
    }),
    "id",
  ),
});

type GoalPart<Key extends "criteria" | "evidence"> = GoalRecord[Key][number];

/** Lists of goals tell less than the goal of a chat. */
const goal = record<GoalRecord>({
  id: text,
  agentId: orElse(text, ""),
  conversationId: text,
  controlRevision: orElse(number, 0),
  status: text,
  activity: optional(text),
  reason: optional(
    record<NonNullable<GoalRecord["reason"]>>({
      code: text,
      wakeAt: optional(text),
      message: optional(text),
      repairAction: optional(text),
    }),
  ),
  objective: text,
  criteria: orElse(
    list(
      record<GoalPart<"criteria">>({
        id: orElse(text, ""),
        description: orElse(text, ""),
        status: text,
        verifiedBy: optional(text),
        scopeRevision: orElse(number, 0),
      }),
    ),
    [],
  ),
  scopeRevision: orElse(number, 0),
  evidence: orElse(
    list(
      record<GoalPart<"evidence">>({
        id: text,
        success: orElse(flag, false),
        summary: orElse(text, ""),
      }),
    ),
    [],
  ),
  nextAction: optional(text),
  endedAt: optional(text),
  limits: optional(
    record<NonNullable<GoalRecord["limits"]>>({
      maxIterations: number,
      maxDurationMs: number,
      maxProviderRequests: number,
      maxTokens: orElse(orNull(number), null),
    }),
  ),
  createdBy: orElse(text, ""),
  pursuingDurationMs: orElse(number, 0),
  usage: orElse(record<GoalRecord["usage"]>({ usdEstimate: orElse(orNull(number), null) }), {
    usdEstimate: null,
  }),
  updatedAt: orElse(text, ""),
});

export const goals = record<{ readonly items: GoalRecord[] }>({ items: list(goal, "id") });

export const goalSnapshot = record<GoalSnapshot>({
  cursor: number,
  agentId: text,
  // The key may be missing where there is none.
  goal: (value, place) => orNull(goal)(value ?? null, place),
});

export const goalCommandResult = record<{ readonly snapshot: GoalSnapshot }>({
  snapshot: goalSnapshot,
});

export const routineRun = record<RoutineRun>({
  status: text,
  scheduledFor: orElse(text, ""),
  startedAt: optional(text),
  waitingReason: optional(text),
  summary: optional(text),
  skipReason: optional(text),
});

type ScheduleOf<Kind> = Extract<RoutineSchedule, { readonly kind: Kind }>;

const everyDay = record<ScheduleOf<"daily" | "weekdays">>({ kind: text, at: text, timezone: text });

export const routine = record<RoutineRecord>({
  id: text,
  title: text,
  instructions: text,
  schedule: byKind<RoutineSchedule>("kind", {
    daily: everyDay,
    weekdays: everyDay,
    weekly: record<ScheduleOf<"weekly">>({
      kind: text,
      at: text,
      days: wholeList(number),
      timezone: text,
    }),
    interval: record<ScheduleOf<"interval">>({ kind: text, everyMinutes: number }),
    once: record<ScheduleOf<"once">>({ kind: text, at: text }),
  }),
  destination: orElse(text, "main_chat"),
  notify: orElse(text, "with_updates"),
  purpose: orElse(text, "routine"),
  state: text,
  createdBy: orElse(text, ""),
  nextRunAt: textOrNull,
  lastRun: orElse(orNull(routineRun), null),
  expiresAt: textOrNull,
  missedCount: orElse(number, 0),
  conversationId: textOrNull,
});

export const routines = record<{ readonly items: RoutineRecord[] }>({ items: list(routine, "id") });
