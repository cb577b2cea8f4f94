import { describe, expect, it } from "vitest";
import type { GoalStatus, ThreadRecord } from "../../shared/work.ts";
import { localTimeZone } from "../words/time-zones.ts";
import { clockInWords } from "../words/times.ts";
import {
  goalBandMode,
  goalMetaLine,
  goalStateLabel,
  limitsLine,
  visibleChecks,
} from "./goal-words.ts";
import { agentNamesFor, threadSentence } from "./thread-words.ts";

describe("a goal", () => {
  const wakeAt = "2026-01-05T08:05:00Z";
  const clock = clockInWords(wakeAt, localTimeZone());

  it.each([
    ["active", "verifying", undefined, undefined, "Checking result", "checking"],
    ["active", undefined, undefined, undefined, "Working", "working"],
    [
      "waiting",
      undefined,
      "daily_limit",
      wakeAt,
      `Waiting · daily limit reached · continues at ${clock}`,
      "waiting",
    ],
    ["waiting", undefined, "retry_delay", "soon", "Waiting to retry", "waiting"],
    ["waiting", undefined, undefined, wakeAt, "Waiting for input", "waiting"],
    ["frozen", undefined, undefined, undefined, "Goal", "unknown"],
  ])("%#: has a state in words", (status, activity, reason, wake, label, glyph) => {
    expect(goalStateLabel(status, activity, reason, wake)).toEqual({ label, glyph });
  });

  it("shows its numbers", () => {
    const summary = { checksVerified: 1, checksTotal: 3, iteration: 2 };
    const record = { pursuingDurationMs: 3_660_000, usage: { usdEstimate: 0.5 } };
    expect(goalMetaLine(summary, null)).toBe("1 of 3 checks · iteration 2");
    expect(goalMetaLine(summary, record)).toBe("1 of 3 checks · iteration 2 · 1 h 1 m · USD 0.50");
    const limits = {
      maxIterations: 5,
      maxDurationMs: 60_000,
      maxProviderRequests: 9,
      maxTokens: 1.5e6,
    };
    expect(limitsLine(limits)).toBe("5 iterations · 1 m · 9 requests · 1,500,000 tokens");
  });

  it("lists each check once, without the ids that agents note", () => {
    const id = "0b1f3c52-6a7d-4e8f-9a0b-1c2d3e4f5a6b";
    const check = (description: string, status: string, verifiedBy?: string) => ({
      id: description,
      description,
      status,
      ...(verifiedBy && { verifiedBy }),
    });
    const checks = visibleChecks([
      check(`Tests  pass (ID: ${id.toUpperCase()})`, "open"),
      check("tests pass", "verified", "reply"),
      check(`(${id})`, "verified"),
      check("Lint", "verified", "reply"),
      check("lint", "verified", "tool"),
    ]);
    expect(checks).toMatchObject([
      { text: "Tests pass", verified: true, fromReply: true },
      { text: "Lint", verified: true, fromReply: false },
    ]);
  });

  it.each([
    ["active", undefined, "absorb"],
    ["paused", "g1", "absorb"],
    ["completed", undefined, "above"],
    ["completed", "g1", "none"],
    ["cancelled", undefined, "none"],
  ] as [GoalStatus, string | undefined, string][])(
    "has its band's place when it is %s and %s was put away",
    (status, dismissed, mode) => {
      expect(goalBandMode({ id: "g1", status }, dismissed)).toBe(mode);
    },
  );
});

it("says why a thread is paused and who has left", () => {
  const participant = (agentId: string, agentName: string) => ({
    agentId,
    agentName,
    conversationId: agentId,
  });
  const thread: ThreadRecord = {
    id: "t1",
    state: "paused",
    pausedReason: "message_limit",
    participants: [participant("a1", "Ada"), participant("a2", "Grace")],
    messageCount: 12,
  };
  const agents = [{ id: "a2", name: "Hopper" }];
  expect(threadSentence(thread, agentNamesFor(agents, false, thread))).toBe(
    "Paused after 12 messages between Ada (removed) and Hopper.",
  );
  expect(threadSentence(thread, agentNamesFor([], true, thread))).toBe(
    "Paused after 12 messages between Ada and Grace.",
  );
  const alone = { ...thread, participants: [participant("a1", "Ada")], pausedReason: "hop_limit" };
  expect(threadSentence(alone, agentNamesFor(agents, false))).toBe(
    "Paused after 6 replies back and forth between the agents.",
  );
});
