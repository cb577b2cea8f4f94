/** What agents do on their own: goals, routines, threads between agents, daily limits. */

export type GoalStatus =
  "active" | "waiting" | "paused" | "blocked" | "limit_reached" | "completed" | "cancelled";

export interface GoalRecord {
  readonly id: string;
  readonly agentId: string;
  readonly conversationId: string;
  readonly controlRevision: number;
  readonly status: GoalStatus;
  readonly activity?: string;
  readonly reason?: {
    readonly code: string;
    readonly wakeAt?: string;
    readonly message?: string;
    readonly repairAction?: string;
  };
  readonly objective: string;
  readonly criteria: readonly {
    readonly id: string;
    readonly description: string;
    readonly status: string;
    readonly verifiedBy?: string;
    readonly scopeRevision: number;
  }[];
  readonly scopeRevision: number;
  readonly evidence: readonly {
    readonly id: string;
    readonly success: boolean;
    readonly summary: string;
  }[];
  readonly nextAction?: string;
  readonly endedAt?: string;
  readonly limits?: {
    readonly maxIterations: number;
    readonly maxDurationMs: number;
    readonly maxProviderRequests: number;
    readonly maxTokens: number | null;
  };
  readonly createdBy: string;
  readonly pursuingDurationMs: number;
  readonly usage: { readonly usdEstimate: number | null };
  readonly updatedAt: string;
}

export interface GoalSnapshot {
  /** The newer of two snapshots has the higher one, unless the HQ has lost changes between them. */
  readonly cursor: number;
  readonly agentId: string;
  readonly goal: GoalRecord | null;
}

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
  | { readonly ok: true; readonly result: { readonly snapshot: GoalSnapshot } }
  | {
      readonly ok: false;
      readonly status: number;
      readonly error: GoalRefusal;
      readonly message: string;
    };

export type RoutineSchedule =
  | { readonly kind: "daily" | "weekdays"; readonly at: string; readonly timezone: string }
  | {
      readonly kind: "weekly";
      readonly at: string;
      /** Monday is 1, Sunday 7. */
      readonly days: readonly number[];
      readonly timezone: string;
    }
  | { readonly kind: "interval"; readonly everyMinutes: number }
  | { readonly kind: "once"; readonly at: string }
  | { readonly kind: "cron"; readonly cron: string; readonly timezone: string };

export interface RoutineRun {
  readonly status: "running" | "quiet" | "ran" | "skipped" | "failed";
  readonly scheduledFor: string;
  readonly startedAt?: string;
  readonly waitingReason?: string;
  readonly summary?: string;
  readonly skipReason?: string;
}

export interface RoutineRequest {
  readonly title: string;
  readonly instructions: string;
  readonly schedule: RoutineSchedule;
  readonly destination: "main_chat" | "new_chat_each_run";
  readonly notify: "always" | "with_updates";
}

export interface RoutineRecord extends RoutineRequest {
  readonly id: string;
  readonly purpose: "routine" | "wake";
  readonly state: "active" | "paused" | "ended" | "expired";
  readonly createdBy: string;
  readonly nextRunAt: string | null;
  readonly lastRun: RoutineRun | null;
  readonly expiresAt: string | null;
  readonly missedCount: number;
  readonly conversationId: string | null;
}

export type RoutinePatch = Partial<RoutineRequest> & { readonly state?: "active" | "paused" };

export interface AutonomyStatus {
  readonly dailyLimitUsd: number;
  readonly dailyLimitTokens: number;
  readonly usage: {
    readonly usdEstimate: number;
    readonly noCostTokens: number;
    readonly turns: number;
  };
  readonly resetsAt: string;
  readonly limitReached: boolean;
}

export type AutonomyPatch =
  { readonly dailyLimitUsd: number } | { readonly dailyLimitTokens: number };

export type ThreadAction = "pause" | "resume" | "close";

export interface ThreadRecord {
  readonly id: string;
  readonly state: "open" | "paused" | "closed";
  readonly pausedReason?: string | null;
  readonly participants: readonly {
    readonly agentId: string;
    readonly agentName: string;
    readonly conversationId: string;
  }[];
  readonly messageCount: number;
}

export interface ThreadMessageRecord {
  readonly id: string;
  readonly fromAgentId: string;
  readonly fromAgentName: string;
  readonly toAgentId: string;
  readonly toAgentName: string;
  readonly fromConversationId?: string;
  readonly toConversationId?: string;
  readonly body: string;
  readonly status: string;
  readonly reason?: string;
  readonly createdAt: string;
}

export interface ThreadDetail {
  readonly thread: ThreadRecord;
  readonly messages: readonly ThreadMessageRecord[];
}

export interface ThreadPage {
  readonly items: readonly ThreadRecord[];
  readonly nextCursor: string | null;
}

export type NeedsYouKind =
  "question" | "goal" | "limit" | "thread" | "routine" | "account_needs_reauth" | "confirm_action";

export interface NeedsYouItem {
  readonly id: string;
  readonly kind: NeedsYouKind;
  readonly agentId: string;
  readonly agentName: string;
  readonly conversationId?: string;
  readonly title: string;
  readonly createdAt: string;
  readonly ref: {
    readonly threadId?: string;
    readonly routineId?: string;
    readonly toolCallId?: string;
    readonly actionId?: string;
  };
}
