import { expect, onTestFinished, test, vi } from "vitest";
import type { GoalSummary } from "../../shared/conversations.ts";
import type { GoalRecord, RoutineRecord } from "../../shared/work.ts";
import type { AgentWork } from "../hq-state/work-store.ts";
import { agentWorkLine } from "./agent-work-line.ts";
import { summary } from "./testing/fixtures.ts";

const now = Date.parse("2026-01-05T10:00:00Z");

const goal = (status: GoalSummary["status"], changes: Partial<GoalSummary> = {}) =>
  summary({
    goal: {
      id: "g1",
      status,
      objective: "",
      checksVerified: 2,
      checksTotal: 5,
      iteration: 1,
      updatedAt: "2026-01-05T09:00:00Z",
      ...changes,
    },
  });

const waitingFor = (code: string) =>
  work({ goals: [{ id: "g1", reason: { code } } as GoalRecord] });
const limit = (limitReached: boolean) =>
  work({ autonomy: { limitReached } as AgentWork["autonomy"] });
const routine = (nextRunAt: string, changes: Partial<RoutineRecord> = {}) =>
  ({ purpose: "routine", state: "active", nextRunAt, ...changes }) as RoutineRecord;

function work(changes: Partial<AgentWork>): AgentWork {
  return { autonomy: null, goals: [], routines: [], ...changes };
}

test.each([
  ["Working on goal · 2 of 5", [goal("active")], undefined],
  ["Goal paused", [goal("paused")], limit(true)],
  ["Limit reached", [goal("waiting")], waitingFor("daily_limit")],
  ["Goal waiting to retry", [goal("waiting")], waitingFor("retry_delay")],
  ["Goal waiting for input", [goal("waiting")], waitingFor("question")],
  ["Goal waiting", [goal("waiting")], undefined],
  ["Limit reached", [goal("waiting")], limit(true)],
  // The goal that changed last speaks for the agent; an ended one says nothing.
  [
    "Goal blocked",
    [goal("active"), goal("blocked", { updatedAt: "2026-01-05T09:30:00Z" })],
    undefined,
  ],
  [null, [goal("completed")], undefined],
  // Where its chat isn't known, that may have been archived or deleted.
  [null, [], work({ goals: [{ id: "g1", status: "blocked", updatedAt: "" } as GoalRecord] })],
  ["Limit reached", [], limit(true)],
  [null, [], limit(false)],
])("%s", (line, chats, agentWork) => {
  expect(agentWorkLine(chats, agentWork, now)).toBe(line);
});

test("the next routine of the coming 24 hours", () => {
  const routines = [
    routine("2026-01-05T09:59:00Z"),
    routine("2026-01-06T11:00:00Z"),
    routine("2026-01-05T10:30:00Z", { purpose: "wake" }),
    routine("2026-01-05T10:45:00Z", { state: "paused" }),
    routine("2026-01-05T18:05:00Z"),
  ];
  const clock = new Date("2026-01-05T18:05:00Z").toTimeString().slice(0, 5);
  expect(agentWorkLine([], work({ routines }), now)).toBe(`Next routine ${clock}`);
  expect(agentWorkLine([], work({ routines: routines.slice(0, 4) }), now)).toBeNull();
});

test("the line is cheap enough for a selector: on this computer's clock it builds no formatter", () => {
  const formatter = vi.spyOn(Intl, "DateTimeFormat");
  onTestFinished(() => formatter.mockRestore());
  const morning = new Date(2026, 0, 5, 0, 30);
  const routines = [routine(morning.toISOString())];
  expect(agentWorkLine([], work({ routines }), morning.getTime())).toBe("Next routine 00:30");
  expect(formatter).not.toHaveBeenCalled();
});
