import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type MobileServerFrame, serverFrame } from "./chat-frames.ts";
import { readAs } from "./reader.ts";

const id = "3f2c9a52-7a44-4f0e-9d0b-1c52b1f9e0a1";
const at = "2026-03-04T05:06:07.089Z";
const run = { id: "run 7", conversationId: id, runId: "run 7", segmentTurnId: "run 7", seq: 5 };
const input = {
  inputId: id,
  kind: "steer",
  text: "",
  state: "queued",
  revision: 0,
  enqueueOrder: 1,
  createdAt: at,
  updatedAt: "2026-03-04t05:06:07+01:00",
} as const;
const transition = { id, conversationId: id, seq: 6, queueRevision: 2, input };
const queue = { conversationId: id, seq: 7, queueRevision: 3, pendingFollowUpCount: 1 };
const progress = {
  type: "subagent_progress",
  subagentId: "s",
  status: "running",
  toolCallCount: 0,
  elapsedMs: 12,
} as const;

/** One valid frame of each type, with only its required keys. */
const samples: { [Type in MobileServerFrame["type"]]: Record<string, unknown> } = {
  hello_ack: { contractVersion: 1 },
  conversation_subscribed: { id, conversationId: id, throughSeq: 0 },
  command_rejected: { id: "run 7", code: "invalid", error: "No.", retryable: false },
  accepted: { ...run, userMessageId: id, assistantMessageId: id, revision: 3 },
  event: { ...run, event: { type: "from_the_future", anything: [1] } },
  done: { ...run, outcome: "completed" },
  error: { ...run, error: "The provider failed." },
  input_accepted: transition,
  input_updated: transition,
  input_removed: transition,
  input_failed: transition,
  input_delivered: {
    ...transition,
    runId: "run 7",
    segmentTurnId: id,
    userMessageId: id,
    assistantMessageId: id,
  },
  queue_paused: { ...queue, queuePaused: true },
  queue_resumed: { ...queue, queuePaused: false },
  browser_session: { id, agentId: "a", conversationId: id, state: "open" },
  subagent_progress: { id: "p", conversationId: "c", runId: "r", event: progress },
  browser_view_started: { id: "v", width: 8, height: 6, url: "", title: "", control: "agent" },
  browser_view_frame: { id: "v", seq: 0, data: "/9j/", width: 8, height: 6 },
  browser_view_state: { id: "v", url: "", title: "", control: "user" },
  browser_view_stopped: { id: "v", reason: "replaced" },
  browser_view_error: { id: "v", code: "no_session", error: "No browser runs." },
  voice_state: { id: "v" },
  voice_transcript: { id: "v" },
  voice_error: { id: "v" },
  voice_stopped: { id: "v" },
  voice_speech: { id: "v", seq: 0 },
};

const read = (value: unknown) => readAs("frame", value, serverFrame);
const readWith = (type: string, changes: Record<string, unknown>) =>
  read({ type, ...samples[type as keyof typeof samples], ...changes });

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

describe("a frame from the HQ", () => {
  it.each(Object.entries(samples))("takes %s with exactly its keys", (type, sample) => {
    const frame = { type, ...sample };
    expect(read(frame)).toBe(frame);

    for (const key of Object.keys(sample)) {
      const { [key]: _removed, ...rest } = frame as Record<string, unknown>;
      expect(read(rest), `without ${key}`).toBeUndefined();
    }
    for (const key of ["extra", "__proto__", "constructor"]) {
      const grown = { ...frame, [key]: 1 };
      expect(read(grown), `with ${key}`).toBe(type.startsWith("voice_") ? grown : undefined);
    }
  });

  it.each([null, [], "event", {}, { type: 1 }, { type: "toString" }, { type: "hello" }])(
    "refuses %j",
    (value) => expect(read(value)).toBeUndefined(),
  );

  const longest = (runId: string) => ({ id: runId, runId });
  const failure = {
    category: "quota",
    provider: "p",
    model: "m",
    credentialSlot: null,
    authMethod: null,
    credentialRevision: null,
    toolEffects: "none",
  };

  it.each<[string, Record<string, unknown>]>([
    ["accepted", { origin: "wake", kind: "subagent", requestId: "r", retryOf: "t" }],
    ["event", longest("a".repeat(256))],
    ["event", longest("é".repeat(128))],
    ["event", longest("\u00a0")],
    ["error", { code: "provider", retryable: true, providerFailure: failure }],
    ["error", { providerFailure: { ...failure, detail: "😀".repeat(300) } }],
    ["input_failed", { input: { ...input, failureCode: "too_long", routedBy: "auto" } }],
    ["queue_paused", { id }],
    ["command_rejected", { conversationId: id, details: { reason: "running" } }],
    ["subagent_progress", { event: { ...progress, detail: "", question: "?" } }],
    ["voice_state", { level: 0.4 }],
  ])("takes %s with %j", (type, changes) => {
    expect(readWith(type, changes)).toMatchObject(changes);
  });

  it.each<[string, Record<string, unknown>]>([
    ["hello_ack", { contractVersion: 2 }],
    ["accepted", { id: "another run" }],
    ["accepted", { origin: "nobody" }],
    ["event", { event: { type: "" } }],
    ["event", { seq: 2 ** 53 }],
    ["event", { conversationId: "c" }],
    ["event", longest("a".repeat(257))],
    ["event", longest("€".repeat(86))],
    ["event", longest(" \t\r\n")],
    ["error", { providerFailure: { ...failure, detail: "😀".repeat(301) } }],
    ["error", { providerFailure: { ...failure, refresh: { state: "renewed", at: "today" } } }],
    ["input_accepted", { input: { ...input, createdAt: "2026-13-04T05:06:07Z" } }],
    ["input_accepted", { input: { ...input, images: Array(11).fill({}) } }],
    ["queue_paused", { id: "q" }],
    ["subagent_progress", { event: { ...progress, toolCallCount: 1.5 } }],
    ["subagent_progress", { event: { ...progress, status: "completed" } }],
    ["voice_state", { seq: 1 }],
  ])("refuses %s with %j", (type, changes) => {
    expect(readWith(type, changes)).toBeUndefined();
  });
});
