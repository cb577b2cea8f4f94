// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import type { RoutinePatch, RoutineRecord, RoutineSchedule } from "../../../shared/work.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { RoutinesCard } from "./routines-card.tsx";
import { WakeUpsCard } from "./wake-ups-card.tsx";

afterEach(cleanup);

const view = { agentId: "a1", agentName: "Mira", isOn: true, now: 0, timeZone: "UTC" };
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) =>
  fireEvent.change(field(label), { target: { value } });

it.each([
  ["success", undefined],
  ["refusal", "Too many routines."],
])("the late %s of a form that was left spares the next one", async (_, refusal) => {
  const answer = Promise.withResolvers<RoutineRecord>();
  installFakeBridge({
    routinesList: async () => ({ items: [] }),
    routineCreate: () => answer.promise,
  });
  useUndoToastStore.getState().dismiss();
  render(<RoutinesCard view={view} routines={[]} />);
  press("New routine");
  type("Name", "First");
  type("Instructions", "Sum up.");
  press("Create routine");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Cancel" }).disabled).toBe(true);
  // The routine would lack it, and a second one would be left over.
  expect(field("Instructions").closest("fieldset")?.disabled).toBe(true);
  cleanup();
  render(<RoutinesCard view={view} routines={[]} />);
  press("New routine Not saved");
  type("Name", "Second");

  await act(async () =>
    refusal ? answer.reject(new Error(refusal)) : answer.resolve({} as RoutineRecord),
  );
  expect(screen.queryByRole("button", { name: "Saving…" })).toBeNull();
  expect(field("Name").value).toBe("Second");
  expect(useUndoToastStore.getState().toast?.message).toBe(
    refusal && `First could not be saved: ${refusal}`,
  );
  press("Cancel");
  press("New routine");
});

it("a routine that was made, though the page began anew before it heard so, isn't made twice", async () => {
  const made: RoutineRecord[] = [];
  installFakeBridge({
    routinesList: async () => ({ items: made }),
    routineCreate(_, request) {
      made.push({ ...request, id: "r1", state: "active" } as RoutineRecord);
      return new Promise<never>(() => {});
    },
  });
  const other = { ...view, agentId: "a9" };
  const reopen = (routines: readonly RoutineRecord[]) => {
    cleanup();
    render(<RoutinesCard view={other} routines={routines} />);
  };
  reopen([]);
  press("New routine");
  type("Name", "Brief");
  type("Instructions", "Sum up.");
  press("Create routine");
  await expect.poll(() => made).toHaveLength(1);
  // The list hasn't been read yet.
  useWorkStore.setState(useWorkStore.getInitialState(), true);
  reopen([]);
  press("New routine Not saved");
  press("Create routine");
  await screen.findByRole("button", { name: "New routine" });
  expect(made).toHaveLength(1);

  press("New routine");
  type("Name", "Brief");
  type("Instructions", "Sum up.");
  reopen(made);
  await screen.findByRole("button", { name: "New routine" });
});

const DAILY = { kind: "daily", at: "08:00", timezone: "UTC" } as const;
const every = (everyMinutes: number) => ({ kind: "interval", everyMinutes }) as const;

const openEditor = async (title: string) => {
  screen.getByRole("button", { name: `More for ${title}` }).focus();
  fireEvent.keyDown(document.activeElement as Element, { key: "Enter" });
  fireEvent.click(await screen.findByRole("menuitem", { name: "Edit" }));
};

const typeSchedule = (value: string) =>
  fireEvent.change(screen.getByLabelText(/^(Every|at)/, { selector: "input" }), {
    target: { value },
  });

it("nothing else can be asked for while a save still reads what the HQ holds by now", async () => {
  installFakeBridge({ routinesList: () => new Promise<never>(() => {}) });
  const schedule = { kind: "interval", everyMinutes: 60 };
  const routine = { id: "r1", title: "Brief", instructions: "Sum up.", schedule, state: "active" };
  const show = () => render(<RoutinesCard view={view} routines={[routine as RoutineRecord]} />);
  const isOff = (name: string) => screen.getByRole<HTMLButtonElement>("button", { name }).disabled;
  show();
  await openEditor("Brief");
  type("Name", "News");
  press("Save routine");
  await screen.findByRole("button", { name: "Saving…" });
  expect(isOff("Cancel")).toBe(true);
  cleanup();
  show();
  expect(isOff("More for Brief")).toBe(true);
});

it.each<[string, RoutineSchedule, string, RoutineSchedule, RoutineSchedule]>([
  ["45", every(90), "Every 2 hours", every(120), every(45)],
  ["20", every(120), "Every 90 minutes", every(90), every(1200)],
  ["9", DAILY, "Every 90 minutes", every(90), { ...DAILY, at: "09:00" }],
])("“%s” typed into %j asks before it replaces “%s”", async (typed, opened, told, now, saved) => {
  const routine = (schedule: RoutineSchedule, title = "Digest") => {
    const texts = { id: `${told} ${typed}`, title, instructions: "Sum up." };
    return { ...texts, schedule, state: "active" } as RoutineRecord;
  };
  const patches: RoutinePatch[] = [];
  installFakeBridge({
    routinesList: async () => ({ items: [routine(now)] }),
    async routinePatch(_, patch) {
      patches.push(patch);
      return routine(saved);
    },
  });
  const shown = render(<RoutinesCard view={view} routines={[routine(opened, "Brief")]} />);
  await openEditor("Brief");
  type("Name", "News");
  typeSchedule(typed);
  shown.rerender(<RoutinesCard view={view} routines={[routine(now)]} />);
  press("Save routine");
  await screen.findByText(new RegExp(`Save again to replace the new text: “Digest”, “${told}”`));
  press("Save routine");
  await expect.poll(() => patches).toEqual([{ title: "News", schedule: saved }]);
});

it("a schedule typed yesterday asks before it replaces the one that was set since", async () => {
  const routine = (at: string) => {
    const texts = { id: "left", title: "Brief", instructions: "Sum up.", state: "active" };
    return { ...texts, schedule: { ...DAILY, at } } as RoutineRecord;
  };
  const { calls } = installFakeBridge({
    routinesList: async () => ({ items: [routine("10:00")] }),
    routinePatch: async () => routine("09:00"),
  });
  render(<RoutinesCard view={view} routines={[routine("08:00")]} />);
  await openEditor("Brief");
  typeSchedule("9");
  cleanup();
  render(<RoutinesCard view={view} routines={[routine("10:00")]} />);
  await openEditor("Brief");
  press("Save routine");
  await screen.findByText(/Save again to replace the new text: “Every day at 10:00”/);
  expect(calls.map(([method]) => method)).not.toContain("routinePatch");
});

const CRON = { kind: "cron", cron: "0 9 * * 1", timezone: "UTC" } as const;

it.each([CRON, every(240)])("a time typed before %j was set isn't sent", async (schedule) => {
  const routine = (schedule: RoutineSchedule) => {
    const texts = { id: "begun", title: "Brief", instructions: "Sum up." };
    return { ...texts, schedule, state: "active" } as RoutineRecord;
  };
  const { calls } = installFakeBridge({
    routinesList: async () => ({ items: [routine(schedule)] }),
    routinePatch: async () => routine(schedule),
  });
  render(<RoutinesCard view={view} routines={[routine(DAILY)]} />);
  await openEditor("Brief");
  typeSchedule("9");
  cleanup();
  render(<RoutinesCard view={view} routines={[routine(schedule)]} />);
  await openEditor("Brief");
  type("Name", "News");
  press("Save routine");
  await expect.poll(() => calls).toContainEqual(["routinePatch", "begun", { title: "News" }]);
});

it("what was typed for a routine that has ended since can still be read", async () => {
  installFakeBridge({});
  const show = (state: RoutineRecord["state"]) => {
    cleanup();
    const routine = { id: "done", title: "Call", schedule: DAILY, state, missedCount: 0 };
    render(<RoutinesCard view={view} routines={[routine as RoutineRecord]} />);
  };
  show("active");
  await openEditor("Call");
  type("Instructions", "Ten pages.");
  show("ended");
  await openEditor("Call");
  expect(field("Instructions").value).toBe("Ten pages.");
});

it("a routine that is deleted elsewhere leaves its open form with what was typed", async () => {
  installFakeBridge({});
  const [first, second, third] = ["First", "Second", "Third"].map((title) => {
    const schedule = { kind: "interval", everyMinutes: 60 };
    return { id: title, title, schedule, state: "active", missedCount: 0 } as RoutineRecord;
  }) as [RoutineRecord, RoutineRecord, RoutineRecord];
  const shown = render(<RoutinesCard view={view} routines={[first, second, third]} />);
  await openEditor("Second");
  type("Instructions", "Ten pages.");
  shown.rerender(<RoutinesCard view={view} routines={[first, third]} />);

  expect(field("Instructions").value).toBe("Ten pages.");
  expect(screen.getByRole("alert").textContent).toMatch(/^This routine was deleted elsewhere/);
  expect(screen.getAllByRole("listitem")[1]?.contains(field("Instructions"))).toBe(true);
  press("Cancel");
  expect(screen.getAllByRole("listitem")).toHaveLength(2);
});

it("two wake-ups can be cancelled at the same time", async () => {
  const { calls } = installFakeBridge({ routineDelete: () => new Promise<never>(() => {}) });
  const schedule = { kind: "once", at: "2026-01-05T08:00:00Z" };
  const wakeUps = ["w1", "w2"].map((id) => ({ id, title: id, schedule }) as RoutineRecord);
  render(<WakeUpsCard view={view} wakeUps={wakeUps} />);
  for (const cancel of screen.getAllByRole("button", { name: "Cancel" })) fireEvent.click(cancel);
  expect(calls).toEqual([
    ["routineDelete", "w1"],
    ["routineDelete", "w2"],
  ]);
});

it("an agent that is off is promised neither a next run nor a wake-up", () => {
  const nextRunAt = "2026-01-05T08:00:00Z";
  const planned = { id: "r1", title: "Brief", schedule: DAILY, state: "active", nextRunAt };
  const show = (isOn: boolean) =>
    render(
      <>
        <RoutinesCard view={{ ...view, isOn }} routines={[planned as RoutineRecord]} />
        <WakeUpsCard view={{ ...view, isOn }} wakeUps={[planned as RoutineRecord]} />
      </>,
    );
  show(true);
  expect(screen.getAllByText(/5 Jan 2026 08:00/)).toHaveLength(2);
  cleanup();
  show(false);
  expect(screen.queryByText(/5 Jan 2026 08:00/)).toBeNull();
});
