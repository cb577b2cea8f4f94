import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { RunningApp } from "./app.ts";
import { openChat } from "./chat.ts";
import { pressAt, seenSpotOf, slip, spotOf } from "./hand.ts";
import { PACE_MS } from "./presses.ts";

export interface List {
  /** Puts entries into it. */
  fill(app: RunningApp): Promise<unknown>;
  open(app: RunningApp): Promise<unknown>;
  /** What removes or switches the entries, in their order. */
  controls(page: Page): Locator;
  /** Where one shows only once its entry was pressed. */
  folds?(page: Page): Locator;
  /** What says yes where it is asked first. */
  yes?(page: Page): Locator;
  /** The answer to the box that the main process asks with. */
  box?: string;
  /** Its entries stay where they are. */
  switches?: boolean;
  /** The keys go on writing the message, and Enter sends it. */
  isInMessageBox?: boolean;
  /** As a browser's tabs do, the next one comes to where the last was closed. */
  closesUp?: boolean;
  /** What there is of them, in the same order. */
  held(app: RunningApp): Promise<readonly string[]>;
  close?(app: RunningApp): Promise<unknown>;
}

export const NAMES = ["a1", "a2", "a3", "a4", "a5"];

export const isOurs = (name: string) => NAMES.includes(name);

export const robin = async ({ api }: RunningApp) => (await api.agentsList())[0]?.id ?? "";

/** One after the other in one application, since none needs another start. */
export function testLists(place: string, lists: Readonly<Record<string, List>>): void {
  test(`in ${place} a second press takes no other entry with it`, async () => {
    const app = await openChat(50);
    for (const [name, list] of Object.entries(lists)) {
      await list.fill(app);
      await walkOver(app, name, list);
    }
  });
}

export async function walkOver(
  app: RunningApp,
  name: string,
  list: Omit<List, "fill">,
): Promise<void> {
  const { open, controls, folds, yes, switches, closesUp, held, close } = list;
  const { page } = app;
  await open(app);
  await controls(page)
    .or(folds?.(page) ?? controls(page))
    .first()
    .waitFor();
  const left = [...(await held(app))];
  const all = left.length;
  expect(all, name).toBeGreaterThan(2);
  const isLeft = (when: string) =>
    expect.poll(() => held(app), { message: `${name}, ${when}` }).toEqual(left);
  const next = () => controls(page).nth(switches ? all - left.length : 0);
  const answerBox = async () => {
    if (!list.box) return;
    await expect.poll(app.control.boxes).toHaveLength(1);
    await app.control.answerBox(list.box);
  };
  await folds?.(page).first().click();
  await next().evaluate((control) => control.scrollIntoView({ block: "center" }));

  // The next is pressed where it was seen, before the list could be looked at anew.
  const spots = [await seenSpotOf(next())];
  if (!folds && !closesUp && !list.box && all > 3) spots.push(await spotOf(controls(page).nth(1)));
  for (const spot of spots) {
    await pressAt(page, spot);
    if (yes) await pressAt(page, await spotOf(yes(page)));
    await answerBox();
    left.shift();
    await isLeft("by mouse");
  }
  if (list.isInMessageBox) return;
  for (const key of ["Space", "Enter"]) {
    await slip(page, key);
    await sleep(PACE_MS);
  }
  await isLeft("after a press with the mouse");

  await folds?.(page).first().press("Enter");
  if (yes) await next().press("Enter");
  await (yes?.(page) ?? next()).focus();
  await sleep(PACE_MS);
  await slip(page, "Enter", "Enter", "Space");
  await answerBox();
  left.shift();
  await isLeft("by keyboard");
  await close?.(app);
}
