// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import type { MemoryEntry, SkillRecord } from "../../shared/agents.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { MemoryTab } from "./memory/memory-tab.tsx";
import { SkillsTab } from "./skills/skills-tab.tsx";

afterEach(cleanup);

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
  const texts = { name: "tea", description: "Green", content: "Two minutes." };
  const memory = { ...texts, type: "user", source: "agent", updatedAt: "" } as MemoryEntry;
  const skill: SkillRecord = { ...texts, source: "managed", editable: true };
  const { content: _, ...listed } = skill;
  const isRead = Promise.withResolvers<void>();
  installFakeBridge({
    memoryList: async () => Array.from("123456", (name) => ({ ...memory, name })),
    memoryGetConfig: async () => ({ enabled: true, sweep: "auto" }),
    memoryGet: () => isRead.promise.then(() => memory),
    skillsList: async () => Array.from("123456", (name) => ({ ...listed, name })),
    skillsGetConfig: async () => ({ paths: [] }),
    skillsGet: () => isRead.promise.then(() => skill),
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
