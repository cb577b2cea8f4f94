import { randomUUID } from "node:crypto";
import type { Locator } from "playwright-core";
import type { RunningApp } from "./app.ts";
import { mainButton } from "./controls.ts";
import { sharedApp } from "./shared.ts";

const NAMES = "Ada Bruno Cleo Dario Edith Farid Greta Hugo Ines Jonas Kira Leopoldine".split(" ");

/** The shared application, whose HQ has its one first agent, Robin. */
export async function openWithRobin(): Promise<RunningApp> {
  const app = await sharedApp();
  await mainButton(app.page, /^Robin/).waitFor();
  return app;
}

/** Hires Ada, Bruno, Cleo and so on until there are so many agents; gives the ids of all. */
export async function hireUpTo({ api }: RunningApp, count: number): Promise<string[]> {
  const agents = await api.agentsList();
  const ids = agents.map(({ id }) => id);
  const model = agents[0]?.config?.model ?? "";
  for (let index = ids.length - 1; ids.length < count; index += 1) {
    const round = Math.floor(index / NAMES.length);
    const name = `${NAMES[index % NAMES.length]}${round > 0 ? ` ${round + 1}` : ""}`;
    ids.push((await api.agentsCreate({ name, model, systemPrompt: "Help.", tools: [] })).id);
  }
  return ids;
}

/** Sends an agent a message in a new chat, of which the page hears only from the HQ. */
export async function giveWork({ api }: RunningApp, agentId: string, text: string) {
  const { id, origin } = await api.chatCreateConversation(agentId, randomUUID());
  const [chat, runId] = [{ id, origin }, randomUUID()];
  await api.chatSubscribeConversation(chat, 0);
  await api.chatSend(chat, runId, text);
  return { chat, runId };
}

export const officeFloor = ({ page }: RunningApp): Locator =>
  page.getByRole("group", { name: /^Office floor/ });

export const character = (app: RunningApp, name: string | RegExp): Locator =>
  officeFloor(app).getByRole("button", { name, exact: true });

export async function openOffice(app: RunningApp): Promise<void> {
  // By keyboard: the agents' rows above the link grow as they work, and move it from under a click.
  await app.page.getByRole("link", { name: /^Office/ }).press("Enter");
  await officeFloor(app).waitFor();
}
