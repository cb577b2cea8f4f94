import type { FocusEvent } from "react";

/** The ref of a field that opens in a name's place: the whole name is selected, once. */
export function selectName(field: HTMLInputElement | null): void {
  if (!field) return;
  field.select();
  // A long name shows its beginning.
  field.scrollLeft = 0;
}

/** A look at another window doesn't count: the user comes back to the field. */
export const onLeave =
  (act: (field: HTMLInputElement) => unknown) =>
  ({ currentTarget }: FocusEvent<HTMLInputElement>): void => {
    if (document.hasFocus()) act(currentTarget);
  };
