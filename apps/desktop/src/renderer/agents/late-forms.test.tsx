// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { MemoryEntry, SkillRecord } from "../../shared/agents.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { MemoryTab } from "./memory/memory-tab.tsx";
import { SkillsTab } from "./skills/skills-tab.tsx";

afterEach(cleanup);

const memory: MemoryEntry = {
  name: "tea",
  description: "Green",
  content: "Two minutes.",
  type: "user",
  source: "agent",
  updatedAt: "",
};

const press = async (name: string | RegExp) => {
  const button = await screen.findByRole("button", { name });
  button.focus();
  fireEvent.click(button);
};

test.each([
  { tab: "memory", goesOn: false },
  { tab: "memory", goesOn: true },
  { tab: "skill", goesOn: false },
  { tab: "skill", goesOn: true },
])("a $tab that is read late takes the keyboard unless the user writes: $goesOn", async (given) => {
  const { tab, goesOn } = given;
  const listed: SkillRecord = { name: "", description: "", source: "managed", editable: true };
  const isRead = Promise.withResolvers<void>();
  installFakeBridge({
    memoryList: async () => Array.from("123456", (name) => ({ ...memory, name })),
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
    memoryGet: () => isRead.promise.then(() => memory),
    skillsList: async () => Array.from("123456", (name) => ({ ...listed, name })),
    skillsGetConfig: async () => ({ paths: [] }),
    skillsGet: () => isRead.promise.then(() => ({ ...listed, name: "1", content: "" })),
  });
  render(tab === "memory" ? <MemoryTab agentId="a1" /> : <SkillsTab agentId="a1" />);
  if (tab === "memory") await press(/^1/);
  await press(tab === "memory" ? "Edit" : "Edit 1");
  const filter = screen.getByLabelText(/^Filter/);
  if (goesOn) filter.focus();

  await act(async () => isRead.resolve());
  expect(document.activeElement === filter).toBe(goesOn);
  expect(document.activeElement?.matches("input, textarea")).toBe(true);
});

test("a memory's form can be left while the HQ is slow to save it, and loses nothing", async () => {
  const isSaved = Promise.withResolvers<void>();
  installFakeBridge({
    memoryList: async () => [memory],
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
    memoryGet: async () => memory,
    memoryPut: () => isSaved.promise,
  });
  render(<MemoryTab agentId="a1" />);
  await press(/^tea/);
  await press("Edit");
  fireEvent.change(await screen.findByLabelText("Description"), { target: { value: "Black" } });
  await press("Save");
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect(screen.queryByRole("dialog")).toBeNull();
  screen.getByText("Not saved");
  // It still comes as it was before.
  await press("Edit");
  const description = await screen.findByLabelText("Description");
  await act(async () => isSaved.resolve());
  expect(screen.queryByText("Not saved")).toBeNull();
  expect(description).toHaveProperty("value", "Black");
});

test("whoever comes back to a skill that is still being installed can't install it twice", async () => {
  const isInstalled = Promise.withResolvers<void>();
  const skillsInstall = vi.fn(() => isInstalled.promise);
  installFakeBridge({
    skillsList: async () => [],
    skillsGetConfig: async () => ({ paths: [] }),
    skillsInstall,
  });
  const source = () => screen.getByLabelText<HTMLInputElement>("Skill source");
  render(<SkillsTab agentId="a1" />);
  await screen.findByText("No skills yet.");
  await press("+ Install");
  fireEvent.change(source(), { target: { value: "git:owner/notes" } });
  await press("Install");
  await expect.poll(() => skillsInstall.mock.calls).toHaveLength(1);
  cleanup();

  render(<SkillsTab agentId="a1" />);
  await screen.findByText("No skills yet.");
  await press(/^\+ Install/);
  const install = screen.getByRole<HTMLButtonElement>("button", { name: "Install" });
  expect(install.disabled).toBe(true);
  await act(async () => isInstalled.resolve());
  expect([install.disabled, source().value]).toEqual([false, ""]);
});
