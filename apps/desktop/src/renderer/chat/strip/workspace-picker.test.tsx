// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { failure, installFakeBridge } from "../../testing/fake-bridge.ts";
import { ChatWorkspacePicker } from "./workspace-picker.tsx";

afterEach(cleanup);

const agent = { id: "a1", config: { workspace: "/srv/site" } } as AgentRecord;

async function choose(item: RegExp, mode: "local" | "relay", answers: Partial<BridgeApi>) {
  resetHqStores();
  useUndoToastStore.getState().dismiss();
  const { calls } = installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode },
      hasRemoteSecrets: true,
      health: "healthy",
    }),
    ...answers,
  });
  await act(async () => render(<ChatWorkspacePicker agent={agent} />));
  fireEvent.keyDown(screen.getByRole("button"), { key: "Enter" });
  fireEvent.click(screen.getByRole("menuitem", { name: item }));
  return (method: string) => calls.filter(([name]) => name === method);
}

test.each([
  ["local", [["openPath", "/srv/site"]]],
  ["relay", []],
] as const)("the folder of a %s HQ is opened here: %j", async (mode, opened) => {
  const callsOf = await choose(/^Open in Finder/, mode, { openPath: async () => {} });
  expect(callsOf("openPath")).toEqual(opened);
});

test("the folder of a remote HQ is typed, and stays in its field when it is refused", async () => {
  const agentsUpdate = vi
    .fn<BridgeApi["agentsUpdate"]>(async () => agent)
    .mockRejectedValueOnce(new Error("No such folder."));
  const answers = { agentsUpdate, agentsList: async () => [agent] };
  const callsOf = await choose(/^Change directory/, "relay", answers);
  const field = screen.getByLabelText<HTMLInputElement>("Folder on your HQ's computer");
  const save = () => act(async () => fireEvent.submit(field));
  expect(field.value).toBe("/srv/site");

  fireEvent.change(field, { target: { value: " /srv/shop " } });
  await save();
  expect(screen.getByRole("alert").textContent).toBe("No such folder.");
  await save();
  expect(agentsUpdate.mock.calls).toEqual(Array(2).fill(["a1", { workspace: "/srv/shop" }]));
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(callsOf("dialogOpenDirectory")).toEqual([]);
});

test("a folder that was chosen for one HQ's agent isn't given to another HQ's", async () => {
  const callsOf = await choose(/^Change directory/, "local", {
    dialogOpenDirectory: async () => {
      resetHqStores();
      return "/srv/shop";
    },
  });
  await act(async () => {});
  expect(callsOf("dialogOpenDirectory")).toHaveLength(1);
  expect(callsOf("agentsUpdate")).toEqual([]);
});

test.each([
  ["sees", "/srv/shop", null],
  ["leaves, and is told of,", "/srv/site", "The folder could not be changed: Try again"],
])("whoever waits for an HQ that is away %s the end: %s", async (_, workspace, told) => {
  const lost = () => Promise.reject(failure("Try again", "hqAnswerLost"));
  const agentsList = vi.fn<BridgeApi["agentsList"]>(lost);
  await choose(/^Change directory/, "relay", { agentsUpdate: lost, agentsList });
  vi.useFakeTimers();
  const field = screen.getByLabelText("Folder on your HQ's computer");
  fireEvent.change(field, { target: { value: "/srv/shop" } });
  await act(async () => fireEvent.submit(field));
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(screen.getByRole("alert").textContent).toMatch(/^HQ did not answer. We are checking/);
  const cancel = screen.getByRole<HTMLButtonElement>("button", { name: "Cancel" });
  expect(cancel.disabled).toBe(false);
  await act(() => vi.advanceTimersByTimeAsync(1000));
  if (told) fireEvent.click(cancel);
  agentsList.mockResolvedValue([{ ...agent, config: { ...agent.config, workspace } }]);
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(useUndoToastStore.getState().toast?.message ?? null).toBe(told);
  vi.useRealTimers();
});
