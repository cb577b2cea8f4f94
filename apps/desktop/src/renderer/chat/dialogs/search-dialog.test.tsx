// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { SearchDialog } from "./search-dialog.tsx";

afterEach(cleanup);

test("a long list is drawn as far as it is looked at, and reached and searched as a whole", () => {
  const onChoose = vi.fn();
  const names = Array.from({ length: 500 }, (_, at) => `Chat ${at}`);
  render(
    <SearchDialog
      title="Conversations"
      placeholder="Search"
      hint=""
      emptyText=""
      entries={names.map((name) => ({ key: name, texts: [name], content: name }))}
      onChoose={onChoose}
      onClose={() => {}}
      focusAfterChoice={{ current: null }}
    />,
  );
  const field = screen.getByRole("combobox");
  const press = (key: string) => fireEvent.keyDown(field, { key });
  expect(screen.getAllByRole("option").length).toBeLessThan(100);
  for (let row = 0; row < 180; row += 1) press("ArrowDown");
  press("Enter");
  fireEvent.change(field, { target: { value: "t 499" } });
  press("Enter");
  expect(onChoose.mock.calls).toEqual([["Chat 180"], ["Chat 499"]]);
});
