import type { Locator, Page } from "playwright-core";
import { expect } from "vitest";

/** Whoever presses something later than this after a change has seen it. */
export const NOTICED_MS = 550;

export type Spot = readonly [x: number, y: number];

export async function spotOf(control: Locator): Promise<Spot> {
  const { x = 0, y = 0, width = 0, height = 0 } = (await control.boundingBox()) ?? {};
  return [x + width / 2, y + height / 2];
}

/** The same once it has stood there for long enough to be seen. */
export async function seenSpotOf(control: Locator): Promise<Spot> {
  let seen: Spot = [0, 0];
  const hasMoved = async () => {
    const before = seen;
    seen = await spotOf(control);
    return before.join() !== seen.join();
  };
  await expect.poll(hasMoved, { interval: NOTICED_MS }).toBe(false);
  return seen;
}

/** As a hand does it: it moves there, and presses. */
export async function pressAt({ mouse }: Page, [x, y]: Spot): Promise<void> {
  await mouse.move(x, y, { steps: 3 });
  await mouse.down();
  await mouse.up();
}

/** As fast as a finger, however busy the computer is. */
export async function doubleClick(control: Locator): Promise<void> {
  await control.hover();
  const { mouse } = control.page();
  await Promise.all(
    [1, 2].flatMap((clickCount) => [mouse.down({ clickCount }), mouse.up({ clickCount })]),
  );
}

/** As fast as a slip, while `keyboard.press` is always meant. */
export async function slip({ keyboard }: Page, ...keys: string[]): Promise<void> {
  await Promise.all(keys.flatMap((key) => [keyboard.down(key), keyboard.up(key)]));
}
