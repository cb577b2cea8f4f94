/**
 * Every usage event that a client of the account may report: this application, the HQ and the
 * phone. The values are choices and bounded numbers; none is a text, a name or an id of the user's.
 */
import { ERROR_TYPE } from "../../shared/account.ts";
import { CONVERSATION_MESSAGE_ORIGINS } from "../../shared/chat-frames.ts";
import { MAX_ERROR_FRAMES } from "./scrub/stack-frames.ts";

/**
 * What a property may hold, told apart by `kind`. `presence` can go with each of the kinds, so it
 * stands outside the union.
 */
export type AnalyticsPropertySpec = { readonly presence?: "required" | "optional" } & (
  | { readonly kind: "enum"; readonly values: readonly string[] }
  | { readonly kind: "int"; readonly min: number; readonly max: number }
  | { readonly kind: "bool" }
  | { readonly kind: "pattern"; readonly pattern: RegExp }
  | { readonly kind: "message" }
  | { readonly kind: "frames"; readonly max: number }
);

/**
 * The rest parameter widens the values to `string[]`, while `as const` keeps `kind` a literal,
 * which the union above needs to tell the shapes apart.
 */
const oneOf = (...values: string[]) => ({ kind: "enum", values }) as const;
/**
 * Counts and durations start at 0: `upTo(100)` gives `{ kind: "int", min: 0, max: 100 }`. The
 * duration limits below both come to one day, as 86,400,000 ms or 86,400 s.
 */
const upTo = (max: number) => ({ kind: "int", min: 0, max }) as const;

const SCREENS = oneOf(
  "chat",
  "conversations",
  "agents",
  "agent_detail",
  "gateways",
  "devices",
  "providers",
  "connectors",
  "settings",
  "tasks",
);
const CREATED_BY = oneOf("user", "agent");
const CHAT_ARCHIVE_SOURCES = oneOf("sidebar_button", "menu", "shortcut", "ios_swipe");
/**
 * A chat can be restored from wherever it can be archived, and from two more places, so this holds
 * six values. A source added to the list above counts here too.
 */
const CHAT_RESTORE_SOURCES = oneOf(...CHAT_ARCHIVE_SOURCES.values, "bar", "undo");
const TURN_FAILED_REASONS = oneOf(
  "cancelled",
  "interrupted",
  "auth",
  "permission",
  "model_unavailable",
  "rate_limit",
  "quota",
  "network",
  "other",
);
/**
 * Taken from the shared list of origins, so that a new origin there is known here without a second
 * edit.
 */
const TURN_ORIGINS = oneOf(...CONVERSATION_MESSAGE_ORIGINS);
/**
 * The reader for a page's reports takes just `uncaught_exception` and `unhandled_rejection`; the
 * two `_gone` kinds come from the main process, which sees the other process end.
 */
const ERROR_KINDS = oneOf(
  "crash",
  "uncaught_exception",
  "unhandled_rejection",
  "renderer_gone",
  "child_process_gone",
);
const ERROR_SURFACES = oneOf("desktop_main", "desktop_renderer", "hq", "ios");
const OS_VERSION = /^\d{1,6}(?:\.\d{1,6}){0,2}$/;

/**
 * The outer key is the event's name and the inner key the property's; `{}` stands for an event
 * without properties. Where `app_error` needs a property, it spreads the shared spec into a new
 * object, so `presence` doesn't leak into the constant.
 */
export const CATALOG: Readonly<Record<string, Readonly<Record<string, AnalyticsPropertySpec>>>> = {
  app_opened: {},
  signed_in: {},
  signed_out: {},
  screen_viewed: { screen: SCREENS },
  gateway_paired: {},
  gateway_removed: {},
  conversation_started: {},
  message_sent: { input: oneOf("text", "voice", "dictation"), attachment_count: upTo(100) },
  turn_finished: {
    outcome: oneOf("done", "error", "cancelled"),
    duration_ms: upTo(86_400_000),
    tool_call_count: upTo(10_000),
  },
  turn_stopped: {},
  voice_mode_started: {},
  voice_mode_ended: { duration_s: upTo(86_400) },
  agent_created: {},
  agent_deleted: {},
  question_answered: {},
  effort_changed: { level: oneOf("default", "low", "medium", "high", "xhigh") },
  setup_step: {
    step: oneOf("account", "hq", "phone", "provider", "done"),
    result: oneOf("ok", "skipped", "later", "failed"),
  },
  agent_message_sent: {
    status: oneOf("delivered", "queued", "refused"),
    reason: oneOf(
      "messaging_off",
      "not_accepting",
      "rate_limited",
      "duplicate",
      "thread_paused",
      "thread_closed",
      "recipient_queue_full",
      "budget_reached",
      "unknown_agent",
      "self",
      "channel_turn",
    ),
  },
  agent_thread_paused: { reason: oneOf("message_limit", "hop_limit", "user") },
  goal_created: { by: CREATED_BY },
  goal_finished: { state: oneOf("completed", "cancelled", "limit_reached") },
  routine_created: {
    by: CREATED_BY,
    schedule: oneOf("daily", "weekdays", "weekly", "interval", "once", "cron"),
  },
  routine_run: {
    status: oneOf("ran", "quiet", "skipped", "failed"),
    skip_reason: oneOf("budget", "hq_off", "agent_disabled", "chat_busy_timeout"),
  },
  turn_failed: { reason: TURN_FAILED_REASONS, origin: TURN_ORIGINS },
  unattended_limit_reached: { limit: oneOf("usd", "tokens") },
  chat_archived: { source: CHAT_ARCHIVE_SOURCES },
  chat_restored: { source: CHAT_RESTORE_SOURCES },
  app_error: {
    kind: { ...ERROR_KINDS, presence: "required" },
    surface: { ...ERROR_SURFACES, presence: "required" },
    error_type: { kind: "pattern", pattern: ERROR_TYPE, presence: "required" },
    message: { kind: "message" },
    frames: { kind: "frames", max: MAX_ERROR_FRAMES },
    os: oneOf("macos", "ios"),
    os_version: { kind: "pattern", pattern: OS_VERSION },
  },
};
