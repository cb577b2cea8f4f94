// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { ignoreStrayPresses, isSlidUnder } from "./stray-presses.ts";

test("a row that slides under the resting pointer isn't meant, but its own buttons that come up are", () => {
  ignoreStrayPresses(window);
  document.body.innerHTML = `
    <p data-row><b>First</b><button id="first"></button></p>
    <p data-row><b>Second</b><button id="second"></button></p>`;
  const [first, second] = document.querySelectorAll("b");
  const overAt = (clientX: number, place: Element | null | undefined, before?: Element) =>
    place?.dispatchEvent(
      new PointerEvent("pointerover", { clientX, relatedTarget: before ?? null, bubbles: true }),
    );
  const isMissed = () => isSlidUnder({ detail: 1, timeStamp: performance.now() });

  overAt(10, first);
  overAt(10, document.querySelector("#first"), first);
  expect(isMissed()).toBe(false);
  overAt(10, second, first);
  overAt(10, document.querySelector("#second"), second);
  expect(isMissed()).toBe(true);
  overAt(20, second);
  expect(isMissed()).toBe(false);
});
