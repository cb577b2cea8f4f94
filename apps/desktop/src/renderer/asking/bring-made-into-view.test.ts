// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { bringMadeIntoView } from "./bring-made-into-view.ts";

test("what was just made is brought into view, and nothing else", async () => {
  vi.useFakeTimers();
  const shown = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  document.body.innerHTML = "<main><ul><li>old</li></ul></main><ul></ul>";
  const [list, sidebar] = document.querySelectorAll("ul");
  const making = Promise.withResolvers<string>();
  const made = bringMadeIntoView(making.promise);
  for (const place of [sidebar, list]) place?.insertAdjacentHTML("afterbegin", "<li>new</li>");
  making.resolve("new");
  expect(await made).toBe("new");
  vi.advanceTimersByTime(100);
  expect(shown.mock.contexts).toEqual([list?.firstElementChild]);
});
