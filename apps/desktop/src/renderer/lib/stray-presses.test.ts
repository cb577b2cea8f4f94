// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { onAimedClick } from "./first-click.ts";
import { ignoreStrayPresses, isSlidUnder } from "./stray-presses.ts";

ignoreStrayPresses(window);

test("a double click leaves open what it opens", () => {
  document.body.innerHTML = `<button aria-expanded="false">Robin</button><button>Next</button>`;
  const clicks = [...document.querySelectorAll("button")].map((button) => {
    const act = vi.fn();
    button.addEventListener("click", act);
    for (const detail of [1, 2]) fireEvent.click(button, { detail });
    return act.mock.calls.length;
  });
  expect(clicks).toEqual([1, 2]);
});

test("a click means the row that was under the resting pointer, and the buttons that came up there", () => {
  document.body.innerHTML = `<ul>
    <li data-row><button>First</button><button>Archive first</button></li>
    <li data-row><button>Second</button><button>Archive second</button></li>
  </ul>`;
  const [first, archiveFirst, second, archiveSecond] = document.querySelectorAll("button");
  const overAt = (clientX: number, place?: Element, before?: Element) =>
    place?.dispatchEvent(
      new PointerEvent("pointerover", { clientX, relatedTarget: before ?? null, bubbles: true }),
    );
  const isMissed = () => isSlidUnder({ detail: 1, timeStamp: performance.now() });
  const archive = vi.fn();
  archiveFirst?.addEventListener("click", archive);

  overAt(10, first);
  overAt(10, archiveFirst, first);
  expect(isMissed()).toBe(false);

  overAt(10, second, archiveFirst);
  overAt(10, archiveSecond, second);
  expect(isMissed()).toBe(true);
  const currentTarget = archiveSecond as HTMLElement;
  const click = onAimedClick(() => expect.unreachable());
  for (const detail of [1, 2]) click({ detail, timeStamp: performance.now(), currentTarget });
  expect(archive).toHaveBeenCalledOnce();

  overAt(20, second);
  expect(isMissed()).toBe(false);

  const tap = { clientX: 20, pointerType: "touch", bubbles: true };
  second?.dispatchEvent(new PointerEvent("pointerover", tap));
  expect(isMissed()).toBe(false);
});
