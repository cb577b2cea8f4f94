import type { Locator } from "playwright-core";
import type { HttpFault } from "../../../hq/src/trials/trial-file.ts";
import type { RunningApp } from "./app.ts";

export const sidebar = ({ page }: RunningApp): Locator =>
  page.getByRole("region", { name: "Sidebar" });

export async function openWorkTab({ page, api }: RunningApp, agentName = "Robin"): Promise<void> {
  const agent = (await api.agentsList()).find(({ name }) => name === agentName);
  await page.evaluate((id) => location.assign(`#/agents/${id}`), agent?.id);
  await page.getByRole("tab", { name: "Work" }).click();
}

/** The HQ refuses a route with this sentence. */
export const refusal = (route: string, error: string): HttpFault => ({
  route,
  status: 409,
  body: { code: "validation_failed", error, retryable: false },
});
