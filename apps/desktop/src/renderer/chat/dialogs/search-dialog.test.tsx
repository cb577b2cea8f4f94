// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SearchDialog } from "./search-dialog.tsx";

afterEach(() => {
  cleanup();
  onChoose.mockClear();
});

const onChoose = vi.fn();

const dialog = (names: readonly string[]) => (
  <SearchDialog
    title="Conversations"
    placeholder="Search"
    hint=""
    emptyText=""
    entries={names.map((name) => ({ key: name, texts: [name], content: name }))}
    onChoose={onChoose}
    onClose={() => {}}
  />
);

test("a long list is drawn as far as it is looked at, and reached and searched as a whole", () => {
  const names = Array.from({ length: 500 }, (_, at) => `Chat ${at}`);
  const { rerender } = render(dialog(names));
  const field = screen.getByRole("combobox");
  const press = (key: string) => fireEvent.keyDown(field, { key });
  expect(screen.getAllByRole("option").length).toBeLessThan(100);
  for (let row = 0; row < 180; row += 1) press("ArrowDown");
  press("Enter");
  fireEvent.change(field, { target: { value: "t 499" } });
  press("Enter");
  fireEvent.change(field, { target: { value: "" } });
  press("ArrowDown");
  // An agent begins to work, and its chat goes to the top.
  rerender(dialog(["Chat 300", ...names.filter((name) => name !== "Chat 300")]));
  press("Enter");
  // What is looked for comes with a later page.
  rerender(dialog([]));
  press("ArrowDown");
  rerender(dialog(["Old chat"]));
  press("Enter");
  expect(onChoose.mock.calls).toEqual([["Chat 180"], ["Chat 499"], ["Chat 1"], ["Old chat"]]);
});
