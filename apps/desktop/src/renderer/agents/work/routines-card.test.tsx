// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it } from "vitest";
import type { RoutineRecord } from "../../../shared/work.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { RoutinesCard } from "./routines-card.tsx";

afterEach(cleanup);

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) =>
  fireEvent.change(field(label), { target: { value } });

it.each([
  ["success", undefined],
  ["refusal", "Too many routines."],
])("the late %s of a form that was left spares the next one", async (_, refusal) => {
  const answer = Promise.withResolvers<RoutineRecord>();
  installFakeBridge({ routineCreate: () => answer.promise });
  useUndoToastStore.getState().dismiss();
  const view = { agentId: "a1", agentName: "Mira", now: 0, timeZone: "UTC" };
  render(<RoutinesCard view={view} routines={[]} />);
  press("New routine");
  type("Name", "First");
  type("Instructions", "Sum up.");
  press("Create routine");
  press("Cancel");
  press("New routine");
  type("Name", "Second");

  await act(async () =>
    refusal ? answer.reject(new Error(refusal)) : answer.resolve({} as RoutineRecord),
  );
  expect(screen.queryByRole("button", { name: "Saving…" })).toBeNull();
  expect(field("Name").value).toBe("Second");
  expect(useUndoToastStore.getState().toast?.message).toBe(
    refusal && `First could not be saved: ${refusal}`,
  );
});
