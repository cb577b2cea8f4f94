import { type ComponentProps, type RefObject, useEffect } from "react";
import { isComposing } from "../../hands/is-composing.ts";
import { SidePanel } from "../../ui/side-panel.tsx";

type WorkPanelProps = Omit<ComponentProps<typeof SidePanel>, "ref"> & {
  ref: RefObject<HTMLElement | null>;
};

/** Takes the keyboard when it opens, and closes with Escape. */
export function WorkPanel({ ref, onClose, ...rest }: WorkPanelProps) {
  useEffect(() => ref.current?.focus(), [ref]);
  return (
    <SidePanel
      ref={ref}
      tabIndex={-1}
      onClose={onClose}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || isComposing(event.nativeEvent)) return;
        event.stopPropagation();
        onClose();
      }}
      {...rest}
    />
  );
}
