import { type ComponentProps, type FocusEvent, type RefObject, useEffect, useRef } from "react";
import { isComposing } from "../hands/is-composing.ts";

interface NameFieldProps extends ComponentProps<"input"> {
  /** After Return. */
  onSave: (typed: string) => void;
  /** After Escape. */
  onCancel: () => void;
  /** No key pressed in it reaches what is around it, nor the page's shortcuts. */
  keepsKeys?: boolean;
}

/** Stands in a name's place while the user changes that. */
export const NameField = ({ onSave, onCancel, keepsKeys, ...input }: NameFieldProps) => (
  <input
    dir="auto"
    autoComplete="off"
    ref={selectAll}
    // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
    autoFocus
    onKeyDown={(event) => {
      if (keepsKeys) event.stopPropagation();
      if (isComposing(event.nativeEvent) || !["Enter", "Escape"].includes(event.key)) return;
      // The same press would otherwise reach the button that takes the focus, and open this again.
      event.preventDefault();
      if (event.key === "Enter") onSave(event.currentTarget.value);
      else onCancel();
    }}
    {...input}
  />
);

/**
 * The ref of a field that begins with a proposal: as long as that stands there it is selected, and replaced
 * by what is typed. Another name may be proposed once it is known which are taken.
 */
export function useProposal(proposal: string): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const { current } = field;
    if (current?.value === proposal && current === document.activeElement) selectAll(current);
  }, [proposal]);
  return field;
}

function selectAll(field: HTMLInputElement | null): void {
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
