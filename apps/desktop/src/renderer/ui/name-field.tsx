import type { ComponentProps, FocusEvent } from "react";
import { isComposing } from "../hands/is-composing.ts";

interface NameFieldProps extends ComponentProps<"input"> {
  /** After Return. */
  onSave: (typed: string) => void;
  /** After Escape. */
  onCancel: () => void;
}

/** Stands in a name's place while the user changes that. */
export const NameField = ({ onSave, onCancel, ...input }: NameFieldProps) => (
  <input
    dir="auto"
    autoComplete="off"
    ref={selectName}
    // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
    autoFocus
    onKeyDown={(event) => {
      if (isComposing(event.nativeEvent) || !["Enter", "Escape"].includes(event.key)) return;
      // The same press would otherwise reach the button that takes the focus, and open this again.
      event.preventDefault();
      if (event.key === "Enter") onSave(event.currentTarget.value);
      else onCancel();
    }}
    {...input}
  />
);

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
