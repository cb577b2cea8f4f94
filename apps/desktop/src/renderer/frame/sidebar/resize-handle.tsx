import type { KeyboardEvent, PointerEvent, RefObject } from "react";
import { useRef } from "react";
import {
  clampSidebarWidth,
  SIDEBAR_DEFAULT_WIDTH,
  SIDEBAR_MIN_WIDTH,
  useUIStore,
} from "../../lib/ui-store.ts";

const KEY_STEP = 16;

interface ResizeHandleProps {
  column: RefObject<HTMLElement | null>;
  width: number;
  maxWidth: number;
}

export function ResizeHandle({ column, width, maxWidth }: ResizeHandleProps) {
  const setWidth = useUIStore((state) => state.setSidebarWidth);
  const drag = useRef<{ startX: number; startWidth: number; width: number }>(null);

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { startX: event.clientX, startWidth: width, width };
    column.current?.setAttribute("data-dragging", "");
  };

  // The column follows the pointer by itself: its readers hear of the new width once, at the end.
  const onPointerMove = ({ clientX }: PointerEvent) => {
    if (!drag.current || !column.current) return;
    const { startX, startWidth } = drag.current;
    drag.current.width = clampSidebarWidth(startWidth + clientX - startX, maxWidth);
    column.current.style.setProperty("--sidebar-width", `${drag.current.width}px`);
  };

  const onLostPointerCapture = () => {
    column.current?.removeAttribute("data-dragging");
    // A mere press must not replace a width that is only too large for this window.
    if (drag.current && drag.current.width !== drag.current.startWidth) {
      setWidth(drag.current.width);
    }
    drag.current = null;
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const next = {
      ArrowLeft: width - KEY_STEP,
      ArrowRight: width + KEY_STEP,
      Home: SIDEBAR_MIN_WIDTH,
      End: maxWidth,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    setWidth(clampSidebarWidth(next, maxWidth));
  };

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      role="separator"
      tabIndex={0}
      aria-label="Resize sidebar"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={SIDEBAR_MIN_WIDTH}
      aria-valuemax={maxWidth}
      title="Drag to resize. Double-click to reset."
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onLostPointerCapture={onLostPointerCapture}
      onKeyDown={onKeyDown}
      onDoubleClick={() => setWidth(SIDEBAR_DEFAULT_WIDTH)}
      className="absolute inset-y-0 -right-1 z-10 w-2 cursor-col-resize touch-none -outline-offset-2 transition-colors hover:bg-accent-soft focus-visible:bg-accent-soft active:bg-accent-soft"
    />
  );
}
