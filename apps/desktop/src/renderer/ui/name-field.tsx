import type { ComponentProps } from "react";
import { isComposing } from "../hands/is-composing.ts";
import { selectName } from "../hands/name-field.ts";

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
