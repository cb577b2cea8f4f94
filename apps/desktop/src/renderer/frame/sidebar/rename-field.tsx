import { type KeyboardEvent, useRef } from "react";
import { inputClass } from "../../ui/field.tsx";

interface RenameFieldProps {
  title: string;
  onSave: (title: string) => void;
  onCancel: () => void;
}

export function RenameField({ title, onSave, onCancel }: RenameFieldProps) {
  // Closing the field takes it away under the focus, and that blur would save once more.
  const closed = useRef(false);
  const close = (then: () => void) => {
    if (closed.current) return;
    closed.current = true;
    then();
  };

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    const { value } = event.currentTarget;
    if (event.key === "Enter") close(() => onSave(value));
    if (event.key === "Escape") close(onCancel);
  };

  return (
    <input
      aria-label="Chat name"
      defaultValue={title}
      // biome-ignore lint/a11y/noAutofocus: the user has just asked for this field
      autoFocus
      // Backward: a long name shows its beginning.
      onFocus={({ currentTarget: field }) =>
        field.setSelectionRange(0, field.value.length, "backward")
      }
      onKeyDown={onKeyDown}
      onBlur={({ currentTarget: { value } }) => close(() => onSave(value))}
      className={`${inputClass} h-8 text-ui`}
    />
  );
}
