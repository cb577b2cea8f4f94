/*
 * Runs the store's commands against a fake bridge and checks the work they leave in byAgent, their
 * marks in pending and how their promises end. Each test sets the bridge's answers first. The
 * store outlives a test, so it is reset before each one.
 */
import { beforeEach, expect, test } from "vitest";
import type { RoutineRecord, RoutineRun } from "../../shared/work.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge, refuse } from "../testing/fake-bridge.ts";
import { useWorkStore } from "./work-store.ts";

const { getState } = useWorkStore;
const routine = { id: "r1" } as RoutineRecord;

beforeEach(resetHqStores);

test("an agent's work is read again after a command, and an older read doesn't count", async () => {
  const old = Promise.withResolvers<{ items: RoutineRecord[] }>();
  // The first read hangs until the test ends it, the second finds the routine, and a third would
  // be refused.
  const answers = [old.promise, Promise.resolve({ items: [routine] })];
  const { calls } = installFakeBridge({
    autonomyGet: async () => null,
    goalsList: async () => null,
    routinesList: () => answers.shift() ?? refuse("Too many reads"),
    routinePatch: async () => routine,
  });
  // Two loads at once share one request, which leaves the second answer for the read after the
  // command.
  const reads = [getState().load("a1"), getState().load("a1")];
  const updated = getState().updateRoutine("a1", "r1", { state: "paused" }, "pause");
  expect(getState().pending).toEqual({ r1: "pause" });
  await updated;
  // The older read ends last and with an empty list. Had the command not superseded it, the
  // routine would vanish from byAgent.
  old.resolve({ items: [] });
  await Promise.all(reads);
  expect(getState().byAgent.a1).toEqual({ autonomy: null, goals: [], routines: [routine] });
  expect(getState().pending).toEqual({});
  expect(calls.filter(([name]) => name === "routinesList")).toHaveLength(2);
});

test("a command that failed says why", async () => {
  installFakeBridge({
    autonomyGet: async () => null,
    autonomyPatch: () => refuse("Too low"),
    routineDelete: () => refuse("Busy"),
  });
  const saving = getState().setLimit("a1", () => ({ dailyLimitUsd: 0 }));
  // Also while it reads what the HQ holds: no other may overtake it.
  expect(getState().pending).toEqual({ "limit:a1": "limit" });
  await expect(saving).rejects.toThrow("Too low");
  await expect(getState().deleteRoutine("a1", "r1")).rejects.toThrow("Busy");
});

test("a change that wasn't asked for, as the HQ couldn't be read first, isn't in doubt", async () => {
  // A change given as a function needs the held routine, and that read fails before routinePatch
  // is reached. Nothing was sent, so pending is cleared at once.
  installFakeBridge({ routinesList: () => Promise.reject(answerLost()) });
  const saving = getState().updateRoutine("a1", "r1", () => ({ title: "News" }), "save");
  await expect(saving).rejects.toThrow("HQ did not answer. Try again.");
  expect(getState().pending).toEqual({});
});

test("a routine that somebody else has deleted first is gone all the same", async () => {
  installFakeBridge({
    routineDelete: () => refuse("The routine doesn't exist."),
    // The refusal alone would fail the deletion, but the list read afterwards no longer holds r1.
    routinesList: async () => ({ items: [] }),
  });
  await expect(getState().deleteRoutine("a1", "r1")).resolves.toBeUndefined();
});

test("a run that waits for the chat counts as asked for, also if its answer was lost", async () => {
  const skipped = { status: "skipped", scheduledFor: "2026-01-05T08:00:00Z" } as const;
  // Neither run has a start, so only the planned time, 08:00 against 09:12, tells them apart.
  const waiting = { status: "running", scheduledFor: "2026-01-05T09:12:00Z" } as const;
  let lastRun: RoutineRun = skipped;
  installFakeBridge({
    autonomyGet: async () => null,
    goalsList: async () => null,
    routinesList: async () => ({ items: [{ ...routine, lastRun }] }),
    routineRun: () => {
      lastRun = { ...waiting, waitingReason: "chat_busy" };
      return Promise.reject(answerLost());
    },
  });
  // runRoutine compares with the last run in byAgent. Unloaded, even the old skipped run would
  // look new.
  await getState().load("a1");
  await expect(getState().runRoutine("a1", "r1")).resolves.toBeUndefined();
});
