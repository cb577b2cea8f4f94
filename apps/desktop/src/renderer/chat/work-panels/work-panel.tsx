import { type ComponentProps, type RefObject, useEffect } from "react";
import { isComposing } from "../../lib/is-composing.ts";
import { SidePanel } from "../../ui/side-panel.tsx";
import { OVERLAY_PANEL_CLASS } from "../side-panels.ts";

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
      className={OVERLAY_PANEL_CLASS}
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
