import { setTimeout as sleep } from "node:timers/promises";
import { connectControl } from "@orvanta/chromium-shell/client";
import { type AppOptions, startAppProcess } from "./app.ts";

/**
 * Milliseconds from the start of the process until an agent that can be clicked has been drawn.
 * Playwright stays out of it: the time that it takes to connect would hide the page's own.
 */
export async function timeOfStart(options: AppOptions): Promise<number> {
  const started = Date.now();
  const { controlSocket, exited } = await startAppProcess(options);
  const control = await connectControl(controlSocket);
  // The window is there before its page.
  while (!(await control.windows())[0]?.url) await sleep(25);
  const drawn = Number(await control.evaluate(`(${whenAgentIsDrawn})()`));
  await control.exit(0).catch(() => undefined);
  await exited;
  return drawn - started;
}

/** Runs in the page. */
export async function whenAgentIsDrawn(): Promise<number> {
  const isThere = () =>
    Array.from(document.querySelectorAll("main button:enabled")).some(
      (button) => button.textContent.includes("Robin") && button.checkVisibility(),
    );
  do await new Promise(requestAnimationFrame);
  while (!isThere());
  // The frame is drawn before the next task runs.
  await new Promise((resolve) => setTimeout(resolve));
  return Date.now();
}

export const median = (times: readonly number[]): number =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN;
