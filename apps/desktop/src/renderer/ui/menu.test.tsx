// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { Popover } from "radix-ui";
import { afterEach, expect, test } from "vitest";
import { StripList, StripOption } from "../chat/strip/strip-list.tsx";
import { DropdownMenu } from "./menu.tsx";

afterEach(cleanup);

const opener = <button type="button">Open</button>;

const kinds = {
  menu: <DropdownMenu entries={[{ label: "One", onSelect() {} }]}>{opener}</DropdownMenu>,
  "list of options": (
    <Popover.Root>
      <Popover.Trigger asChild>{opener}</Popover.Trigger>
      <StripList label="Model" className="">
        <StripOption isSelected onChoose={() => {}}>
          One
        </StripOption>
      </StripList>
    </Popover.Root>
  ),
};

test.each(Object.entries(kinds))(
  "a %s that closes gives the focus back, unless the user has gone on",
  async (_, menu) => {
    render(
      <>
        {menu}
        <button type="button">Elsewhere</button>
      </>,
    );
    const button = screen.getByText("Open");
    const closeAnd = async (goOn: () => void) => {
      act(() => button.focus());
      fireEvent.keyDown(button, { key: "Enter" });
      if (!screen.queryByText("One")) fireEvent.click(button);
      fireEvent.keyDown(screen.getByText("One"), { key: "Escape" });
      expect(screen.queryByText("One")).toBeNull();
      goOn();
      await act(() => new Promise((done) => setTimeout(done, 5)));
      return document.activeElement?.textContent;
    };
    expect(await closeAnd(() => {})).toBe("Open");
    expect(await closeAnd(() => screen.getByText("Elsewhere").focus())).toBe("Elsewhere");
  },
);
