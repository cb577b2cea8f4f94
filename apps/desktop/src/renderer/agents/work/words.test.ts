import { afterEach, expect, test, vi } from "vitest";
import type {
  AutonomyStatus,
  RoutineRecord,
  RoutineRun,
  RoutineSchedule,
} from "../../../shared/work.ts";
import { instantIn } from "../../words/time-zones.ts";
import { typedNumber, typedTime } from "../../words/typed.ts";
import { limitDraft, limitDraftError, limitUnit, todayInWords } from "./limit-words.ts";
import { initialState, type RoutineFormState, routineEdit } from "./routine-draft.ts";
import { lastRunInWords, routineNotes, scheduleInWords, wakeUpNote } from "./routine-words.ts";

const BERLIN = "Europe/Berlin";
const NEW_YORK = "America/New_York";
const now = Date.parse("2026-01-05T10:00Z");

afterEach(() => vi.unstubAllEnvs());

test.each<[RoutineSchedule, string]>([
  [{ kind: "weekdays", at: "07:00", timezone: NEW_YORK }, "Weekdays at 07:00 (New York time)"],
  [
    { kind: "weekly", at: "07:00", days: [5, 1, 9, 3], timezone: BERLIN },
    "Mondays, Wednesdays and Fridays at 07:00",
  ],
  [{ kind: "interval", everyMinutes: 60 }, "Every hour"],
  [{ kind: "interval", everyMinutes: 90 }, "Every 90 minutes"],
  [{ kind: "interval", everyMinutes: 2880 }, "Every 2 days"],
  [{ kind: "once", at: "2026-01-06T08:15Z" }, "Once at tomorrow 09:15"],
  [{ kind: "cron", cron: "* * * * *", timezone: BERLIN }, "Custom schedule"],
])("%j reads “%s”", (schedule, words) => {
  expect(scheduleInWords(schedule, BERLIN, now)).toBe(words);
});

test.each([
  // Two names of one zone, of which systems prefer either.
  ["Asia/Kolkata", "Asia/Calcutta", ""],
  ["Asia/Calcutta", BERLIN, " (Kolkata time)"],
  ["Asia/Saigon", BERLIN, " (Ho Chi Minh time)"],
  ["Europe/Paris", BERLIN, ""],
  // The same clock for most of the year.
  ["Africa/Cairo", "Europe/Athens", " (Cairo time)"],
  ["Mars/Base", BERLIN, " (Base time)"],
])("a routine of %s read in %s adds “%s”", (timezone, zone, note) => {
  const words = scheduleInWords({ kind: "daily", at: "07:00", timezone }, zone, now);
  expect(words).toBe(`Every day at 07:00${note}`);
});

test.each<[Omit<RoutineRun, "scheduledFor">, string]>([
  [{ status: "running", waitingReason: "chat_busy" }, "Waiting for the chat"],
  [{ status: "running", waitingReason: "agent_disabled" }, "Waiting until the agent is enabled"],
  [{ status: "quiet", startedAt: "2026-01-05T08:05Z" }, "Last: 08:05 · No update"],
  [{ status: "ran", summary: "**Two**\n mails " }, "Last: 08:00 · Two mails"],
  [{ status: "ran", summary: " " }, "Last: 08:00"],
  [{ status: "skipped", skipReason: "budget" }, "Skipped 08:00 · limit reached"],
  [{ status: "skipped", skipReason: "constructor" }, "Skipped 08:00"],
])("the run %j reads “%s”", (run, words) => {
  expect(lastRunInWords({ ...run, scheduledFor: "2026-01-05T08:00Z" }, now, "UTC")).toBe(words);
});

test("notes on a routine and on a wake-up", () => {
  const routine = {
    createdBy: "agent",
    schedule: { kind: "interval" },
    expiresAt: "2027-01-31T23:30Z",
    missedCount: 1,
  };
  const notes = (state: string) =>
    routineNotes({ ...routine, state } as RoutineRecord, "Mira", now, BERLIN);
  const others = ["by Mira", "missed 1 run while HQ was off"];
  expect(notes("active")).toEqual(others.toSpliced(1, 0, "expires 1 Feb 2027"));
  expect(notes("ended")).toEqual(others.toSpliced(1, 0, "ended"));
  expect(["WAKE-UP:  look", "wake-up:"].map(wakeUpNote)).toEqual(["look", "wake-up:"]);
});

test.each([
  [2.5, 1, 12_000, "USD 1.00 of 2.50", 0.4, "2.5"],
  [0, 0, 150_000, "150k of 1.5M tokens", 0.1, "1500000"],
  [0, 0.004, 0, "under USD 0.01 of 0.00", 1, "0"],
  [5, 1, 2_000_000, "2M of 1.5M tokens", 1, "1500000"],
  [5, 6, 2_000_000, "USD 6.00 of 5.00", 1, "5"],
  [1, 0.996, 0, "USD 0.99 of 1.00", 0.996, "1"],
  [1, 0.29, 0, "USD 0.29 of 1.00", 0.29, "1"],
  [5, 0, 1_499_999, "1.4M of 1.5M tokens", 1_499_999 / 1_500_000, "1500000"],
])("of USD %d, %d and %i tokens read “%s”", (limit, usdEstimate, noCostTokens, ...expected) => {
  const status = {
    dailyLimitUsd: limit,
    dailyLimitTokens: 1_500_000,
    usage: { usdEstimate, noCostTokens, turns: 1 },
    resetsAt: "2026-01-05T23:00Z",
  } as AutonomyStatus;
  const { amount, fraction, detail } = todayInWords(status, BERLIN);
  expect([amount, fraction, limitDraft(status, limitUnit(status) === "tokens")]).toEqual(expected);
  expect(detail).toBe("1 turn · resets at 00:00 · your own chats are not counted");
});

test.each([
  [0, 500_000, 10_000, "USD 0.00 of 0.00"],
  [5, 0, 0, "0 of 0 tokens"],
])("limits of USD %d and %i tokens, one of which allows nothing: %i tokens used", (...row) => {
  const [dailyLimitUsd, dailyLimitTokens, noCostTokens, amount] = row;
  const usage = { usdEstimate: 0, noCostTokens, turns: 1 };
  const status = { dailyLimitUsd, dailyLimitTokens, usage, resetsAt: "", limitReached: true };
  expect(todayInWords(status, BERLIN).amount).toBe(amount);
});

test("which drafts of a limit pass", () => {
  const drafts = [" 3 ", "0", "2.55", "2,50", "٢٫٥", "2.505", "1,000", ".5", "5.", "1e3", "-1", ""];
  const good = [" 3 ", "0", "2.55", "2,50", "٢٫٥"];
  expect(drafts.filter((draft) => !limitDraftError(draft, false))).toEqual(good);
  expect(drafts.filter((draft) => !limitDraftError(draft, true))).toEqual([" 3 ", "0"]);
  expect(good.map(typedNumber)).toEqual([3, 0, 2.55, 2.5, 2.5]);
});

test.each([
  ["20:30", "20:30"],
  ["2030", "20:30"],
  ["8,30", "08:30"],
  [" 8 ", "08:00"],
  ["8:30 PM", "20:30"],
  ["12:05am", "00:05"],
  ["２０：３０", "20:30"],
  ["24:00", ""],
  ["20:60", ""],
  ["13 pm", ""],
  ["20:3", ""],
  ["", ""],
])("the typed time “%s” is “%s”", (text, time) => {
  expect(typedTime(text)).toBe(time);
});

const stored = (schedule: RoutineSchedule) =>
  initialState({ title: "Brief", instructions: "Sum up.", schedule } as RoutineRecord, BERLIN);

test.each<[Partial<RoutineFormState>, unknown]>([
  [{ title: "News" }, undefined],
  [{ title: " " }, "Enter a name."],
  [
    { instructions: "x".repeat(8193) },
    "The instructions have 8193 characters. Shorten them to 8192.",
  ],
  [{ at: "" }, "Enter a time."],
  [{ at: "20.30" }, { kind: "weekly", at: "20:30", days: [1, 3], timezone: "Asia/Tokyo" }],
  [{ days: [] }, "Choose at least one day."],
  [{ days: [5, 1] }, { kind: "weekly", at: "07:00", days: [1, 5], timezone: "Asia/Tokyo" }],
  [
    { kind: "interval", everyMinutes: 10_080 },
    { kind: "interval", everyMinutes: 10_080 },
  ],
  [{ kind: "interval", everyMinutes: 0 }, "Enter a number of hours from 1 to 168."],
  [{ kind: "once" }, "Enter a date and time."],
  [{ kind: "once", onceAt: "2026-07-01T" }, "Enter a date and time."],
  [{ kind: "once", onceAt: "2026-01-05T11:00" }, "Choose a time in the future."],
  // On the clock that the form names, whatever the routine's zone or where the computer is by now.
  [
    { kind: "once", onceAt: "2026-07-01T8" },
    { kind: "once", at: "2026-07-01T06:00:00.000Z" },
  ],
])("the edit %j of a weekly routine gives %j", (change, outcome) => {
  vi.stubEnv("TZ", NEW_YORK);
  const initial = stored({ kind: "weekly", at: "07:00", days: [1, 3], timezone: "Asia/Tokyo" });
  const units = { zone: "Asia/Tokyo", localZone: BERLIN, everyUnit: "hours" } as const;
  const edit = routineEdit({ ...initial, ...change }, initial, units, now);
  expect("fault" in edit ? edit.fault : edit.schedule).toEqual(outcome);
});

test.each([
  [BERLIN, "2026-03-29T01:59", "2026-03-29T00:59Z"],
  [BERLIN, "2026-03-29T02:30", "2026-03-29T01:30Z"],
  [BERLIN, "2026-10-25T02:30", "2026-10-25T00:30Z"],
  [NEW_YORK, "2026-03-08T02:30", "2026-03-08T07:30Z"],
  [NEW_YORK, "2026-03-08T03:30", "2026-03-08T07:30Z"],
])("around a change of the clock in %s, %s is %s", (zone, reading, instant) => {
  expect(instantIn(zone, reading)).toBe(Date.parse(instant));
});

test("the form opens with what is stored, on its own clock", () => {
  expect(stored({ kind: "once", at: "2026-06-30T22:30Z" }).onceAt).toBe("2026-07-01T00:30");
});
