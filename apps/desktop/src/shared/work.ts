import {
  byKind,
  flag,
  list,
  number,
  optional,
  orElse,
  orNull,
  type Read,
  type Reader,
  record,
  shownText,
  text,
  textOrNull,
  wholeList,
  word,
} from "./reader.ts";

/** What agents do on their own: goals, routines, threads between agents, daily limits. */

export type GoalStatus =
  "active" | "waiting" | "paused" | "blocked" | "limit_reached" | "completed" | "cancelled";

/** Lists of goals tell less than the goal of a chat. */
export type GoalRecord = Read<typeof goal>;
const goal = record({
  id: text,
  agentId: orElse(text, ""),
  conversationId: text,
  controlRevision: orElse(number, 0),
  status: word<GoalStatus>(),
  activity: optional(text),
  reason: optional(
    record({
      code: text,
      wakeAt: optional(text),
      message: optional(text),
      repairAction: optional(text),
    }),
  ),
  objective: text,
  criteria: orElse(
    list(
      record({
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
    list(record({ id: text, success: orElse(flag, false), summary: orElse(text, "") })),
    [],
  ),
  nextAction: optional(text),
  endedAt: optional(text),
  limits: optional(
    record({
      maxIterations: number,
      maxDurationMs: number,
      maxProviderRequests: number,
      maxTokens: orElse(orNull(number), null),
    }),
  ),
  createdBy: orElse(text, ""),
  pursuingDurationMs: orElse(number, 0),
  usage: orElse(record({ usdEstimate: orElse(orNull(number), null) }), { usdEstimate: null }),
  updatedAt: orElse(text, ""),
});

export const goals = record({ items: list(goal, "id") });

export type GoalSnapshot = Read<typeof goalSnapshot>;
export const goalSnapshot = record({
  /** The newer of two snapshots has the higher one, unless the HQ has lost changes between them. */
  cursor: number,
  agentId: text,
  // The key may be missing where there is none.
  goal: ((value, place) => orNull(goal)(value ?? null, place)) as Reader<GoalRecord | null>,
});

export const goalCommandResult = record({ snapshot: goalSnapshot });

export interface GoalOperation {
  readonly type: "create" | "pause" | "resume" | "edit" | "clear";
  readonly objective?: string;
}

export interface GoalCommand {
  readonly agentId: string;
  readonly requestId: string;
  readonly goalId: string | null;
  readonly expectedControlRevision: number | null;
  readonly operation: GoalOperation;
}

export interface GoalRefusal {
  readonly reason: string;
  readonly message: string;
  readonly retryable: boolean;
  readonly snapshot: GoalSnapshot | null;
}

export type GoalCommandAnswer =
  | { readonly ok: true; readonly result: Read<typeof goalCommandResult> }
  | {
      readonly ok: false;
      readonly status: number;
      readonly error: GoalRefusal;
      readonly message: string;
    };

const everyDay = record({ kind: word<"daily" | "weekdays">(), at: text, timezone: text });

const schedule = byKind("kind", {
  daily: everyDay,
  weekdays: everyDay,
  weekly: record({
    kind: word<"weekly">(),
    at: text,
    /** Monday is 1, Sunday 7. */
    days: wholeList(number),
    timezone: text,
  }),
  interval: record({ kind: word<"interval">(), everyMinutes: number }),
  once: record({ kind: word<"once">(), at: text }),
});

export type RoutineSchedule =
  | Read<typeof schedule>
  | { readonly kind: "cron"; readonly cron: string; readonly timezone: string };

export type RoutineRun = Read<typeof routineRun>;
export const routineRun = record({
  status: word<"running" | "quiet" | "ran" | "skipped" | "failed">(),
  scheduledFor: orElse(text, ""),
  startedAt: optional(text),
  waitingReason: optional(text),
  summary: optional(text),
  skipReason: optional(text),
});

export type RoutineRecord = Read<typeof routine>;
export const routine = record({
  id: text,
  title: text,
  instructions: text,
  schedule: schedule as Reader<RoutineSchedule>,
  destination: orElse(word<"main_chat" | "new_chat_each_run">(), "main_chat"),
  notify: orElse(word<"always" | "with_updates">(), "with_updates"),
  purpose: orElse(word<"routine" | "wake">(), "routine"),
  state: word<"active" | "paused" | "ended" | "expired">(),
  createdBy: orElse(text, ""),
  nextRunAt: textOrNull,
  lastRun: orElse(orNull(routineRun), null),
  expiresAt: textOrNull,
  missedCount: orElse(number, 0),
  conversationId: textOrNull,
});

export const routines = record({ items: list(routine, "id") });

export type RoutineRequest = Pick<
  RoutineRecord,
  "title" | "instructions" | "schedule" | "destination" | "notify"
>;

export type RoutinePatch = Partial<RoutineRequest> & { readonly state?: "active" | "paused" };

export type AutonomyStatus = Read<typeof autonomy>;
export const autonomy = record({
  dailyLimitUsd: number,
  dailyLimitTokens: number,
  usage: record({ usdEstimate: number, noCostTokens: number, turns: orElse(number, 0) }),
  resetsAt: orElse(text, ""),
  limitReached: flag,
});

export type AutonomyPatch =
  { readonly dailyLimitUsd: number } | { readonly dailyLimitTokens: number };

export type ThreadAction = "pause" | "resume" | "close";

export type ThreadRecord = Read<typeof thread>;
export const thread = record({
  id: text,
  state: word<"open" | "paused" | "closed">(),
  pausedReason: textOrNull,
  participants: list(
    record({ agentId: text, agentName: orElse(text, ""), conversationId: orElse(text, "") }),
  ),
  messageCount: orElse(number, 0),
});

export type ThreadPage = Read<typeof threadPage>;
export const threadPage = record({ items: list(thread, "id"), nextCursor: textOrNull });

export type ThreadMessageRecord = Read<typeof threadMessage>;
const threadMessage = record({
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
});

export type ThreadDetail = Read<typeof threadDetail>;
export const threadDetail = record({ thread, messages: list(threadMessage, "id") });

export type NeedsYouKind =
  "question" | "goal" | "limit" | "thread" | "routine" | "account_needs_reauth" | "confirm_action";

export type NeedsYouItem = Read<typeof needsYouItem>;
const needsYouItem = record({
  id: text,
  kind: word<NeedsYouKind>(),
  agentId: text,
  agentName: orElse(shownText, ""),
  conversationId: optional(text),
  title: orElse(shownText, ""),
  createdAt: orElse(text, ""),
  ref: orElse(
    record({
      threadId: optional(text),
      routineId: optional(text),
      toolCallId: optional(text),
      actionId: optional(text),
    }),
    {},
  ),
});

export const needsYou = record({ items: list(needsYouItem, "id") });
