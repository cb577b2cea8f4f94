// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { ignoreStrayPresses } from "./stray-presses.ts";

ignoreStrayPresses(window);

const pressed = vi.fn<(name: string) => void>();

/** Buttons of these names, which say when they were pressed. */
function show(html: string): HTMLButtonElement[] {
  document.body.innerHTML = html;
  const buttons = [...document.querySelectorAll("button")];
  for (const button of buttons) {
    button.addEventListener("click", () => pressed(button.textContent));
    button.addEventListener("keydown", () => pressed(button.textContent));
  }
  return buttons;
}

beforeEach(() => {
  pressed.mockClear();
  vi.useFakeTimers({ toFake: ["performance"] });
  fireEvent.keyDown(document.body, { key: "Tab" });
});

test("a double click presses once, also what has come in the place of the first", () => {
  const [remove, next] = show("<button>Remove</button><button>Remove the next</button>");
  for (const [detail, button] of [remove, next, next].entries()) {
    if (button) fireEvent.click(button, { detail: detail + 1 });
  }
  expect(pressed.mock.calls).toEqual([["Remove"]]);
});

test("a click means what was under the resting pointer, and the buttons that came up there", () => {
  const [first, archiveFirst, second] = show(`
    <li data-row><button>First</button><button>Archive</button></li>
    <li data-row><button>Second</button></li>`);
  const over = (place: Element | undefined, clientX: number, relatedTarget?: Element) =>
    place?.dispatchEvent(
      new PointerEvent("pointerover", {
        clientX,
        relatedTarget: relatedTarget ?? null,
        bubbles: true,
      }),
    );
  const click = (place: Element | undefined) => {
    if (!place) return;
    fireEvent.pointerDown(place, { clientX: 10 });
    fireEvent.click(place, { detail: 1, clientX: 10 });
  };
  over(first, 10);
  over(archiveFirst, 10, first);
  click(archiveFirst);
  over(second, 10, archiveFirst);
  click(second);
  expect(pressed.mock.calls).toEqual([["Archive"]]);
  over(second, 20);
  click(second);
  expect(pressed).toHaveBeenLastCalledWith("Second");
});

test("a second Enter or Space within half a second presses nothing but what the first one did", () => {
  const [toggle, next] = show("<button>Disable</button><button>Retire</button>");
  const press = (button: HTMLElement | undefined, key = "Enter") =>
    button && fireEvent.keyDown(button, { key });
  press(toggle);
  press(toggle);
  if (toggle) toggle.textContent = "Enable";
  press(toggle, " ");
  press(next);
  expect(pressed.mock.calls).toEqual([["Disable"], ["Disable"]]);

  // Whoever goes on with another key has seen where it leads.
  press(next, "ArrowDown");
  press(next);
  expect(pressed.mock.calls.slice(2)).toEqual([["Retire"], ["Retire"]]);
});

test("after a press with the mouse Enter and Space are the page's own again", () => {
  const [send, more] = show(
    "<main><h1>Mail</h1><button>Send</button><button aria-haspopup='menu'>More</button></main>",
  );
  for (const button of [send, more]) {
    button?.focus();
    if (button) fireEvent.click(button, { detail: 1 });
    if (button) fireEvent.keyDown(button, { key: " " });
  }
  expect(pressed.mock.calls).toEqual([["Send"], ["More"], ["More"]]);
});
