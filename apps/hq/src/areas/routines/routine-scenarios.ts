/*
 * Gives agents sample routines in two ways: by commands in a chat, and as furnishing for a new
 * crew. Small builders make the wishes, and all of them end in the add that the caller passes in.
 * Times are counted from the HQ's own clock. A stopped routine also gets a chat with a run that
 * really fails, so that its history can be opened.
 */
import type { Step } from "../../agent/steps.ts";
import { clockOf } from "../../lib/clock.ts";
import type { Area, HqCore, Place } from "../area.ts";
import { openTitledChat } from "../titled-chat.ts";
import { MOST_FAILURES, type RoutineWish } from "./routine.ts";
import { nextRunAfter } from "./schedule.ts";

/**
 * In seconds, as inSeconds takes them: 30 * 24 * HOUR is 2,592,000 seconds, or 30 days.
 */
const HOUR = 3600;

/** Asked for late: the first time zone costs 18 ms, which every start would pay. */
const timezone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** What agents set up for themselves. */
export function routineScenarios(
  core: HqCore,
  add: (wish: RoutineWish) => void,
): Pick<Area, "scenarios" | "furnish"> {
  // Times are read from this clock and not from Date directly, so the wishes fit the time the HQ
  // goes by.
  const now = clockOf(core.trials);
  const inSeconds = (seconds: number) => new Date(now().getTime() + seconds * 1000).toISOString();

  // The wish names the conversation, because the agent has to come back to the chat in which it
  // was asked.
  const wakeUp = ({ agentId, conversationId }: Place, seconds: number): RoutineWish => ({
    agentId,
    conversationId,
    purpose: "wake",
    createdBy: "agent",
    title: "Wake-up: see whether the build is done",
    instructions: "See whether the build is done.",
    schedule: { kind: "once", at: inSeconds(seconds) },
  });

  // The cron line means 9:00 and 15:00 from Monday to Friday, which is the "twice a day" of the
  // reply.
  const watch = (agentId: string): RoutineWish => ({
    agentId,
    createdBy: "agent",
    title: "Watch the prices",
    instructions: "Look at the three offers and tell me when a price has changed.",
    schedule: { kind: "cron", cron: "0 9,15 * * 1-5", timezone: timezone() },
    expiresAt: inSeconds(30 * 24 * HOUR),
  });

  // More than a builder: it opens a chat and starts the failing run before it returns the wish, so
  // each call leaves a chat behind.
  function stopped(agentId: string): RoutineWish {
    const [title, text] = ["Check the backups", "See whether last night's backups can be read."];
    // A minute ago, and used for both the run and lastRun, so that the chat and the routine tell
    // of the same time.
    const scheduledFor = inSeconds(-60);
    const conversationId = openTitledChat(core, agentId, title);
    const originDetail = { kind: "routine", title, scheduledFor } as const;
    const error = "The disk with the backups doesn't answer.";
    core.startRun(conversationId, { text, origin: "routine", originDetail }, [
      { fail: { error, retryable: false } },
    ]);
    // The wish arrives already paused, with its count of failures at MOST_FAILURES, so nobody has
    // to wait through the real failures.
    return {
      agentId,
      conversationId,
      title,
      instructions: text,
      schedule: { kind: "interval", everyMinutes: 360 },
      state: "paused",
      lastRun: { status: "failed", scheduledFor, startedAt: scheduledFor },
      failures: MOST_FAILURES,
      stoppedAt: inSeconds(0),
    };
  }

  // The wish is built when the step acts, so its times count from the command and not from the
  // start of the HQ. The reply follows only after add has returned.
  const setting = (wishOf: (place: Place) => RoutineWish, say: string): Step[] => [
    {
      act(scene) {
        add(wishOf(scene));
        return [{ say }];
      },
    },
  ];

  return {
    scenarios: [
      {
        command: "/routine",
        about: "a routine that the agent sets itself, on a schedule of its own",
        steps: setting(({ agentId }) => watch(agentId), "I'll check twice a day: see my Work tab."),
      },
      {
        command: "/routine-stopped",
        about: "a routine that kept failing and waits for you",
        steps: setting(({ agentId }) => stopped(agentId), "My check of the backups has stopped."),
      },
      {
        command: "/wake",
        takes: "<seconds>",
        about: "the agent comes back to this chat later",
        // Without a number the wake-up comes after two minutes.
        steps: (seconds = 120) =>
          setting(
            (place) => wakeUp(place, seconds),
            "I'll come back when the build should be done.",
          ),
      },
    ],
    // The crew is taken by position, so its order decides who gets which routine.
    furnish([mira, otto, juno, pablo, wren]) {
      add(watch(mira.id));
      const conversationId = openTitledChat(core, otto.id, "The nightly build");
      // Half an hour, 1800 seconds, from the moment of furnishing.
      add(wakeUp({ agentId: otto.id, conversationId }, HOUR / 2));
      const daily = { kind: "daily", at: "08:00", timezone: timezone() } as const;
      // The next run counted from a day ago is the latest one that should have happened. At 10:00
      // that is 8:00 today, at 7:00 it is 8:00 yesterday.
      const last = nextRunAfter(daily, new Date(inSeconds(-24 * HOUR)));
      // If no such time is found, the brief has no last run to show.
      add({
        agentId: juno.id,
        title: "Morning brief",
        instructions: "Sum up today's calendar and the mail that needs an answer.",
        schedule: daily,
        notify: "always",
        lastRun: last && {
          status: "ran",
          scheduledFor: last.toISOString(),
          summary: "Two meetings, one reply due.",
        },
      });
      add({
        agentId: pablo.id,
        title: "Ideas for the blog",
        instructions: "Suggest three topics.",
        schedule: { kind: "weekly", at: "07:30", days: [1, 4], timezone: timezone() },
        destination: "new_chat_each_run",
      });
      // This also starts the failing run in a chat of its own.
      add(stopped(wren.id));
    },
  };
}
