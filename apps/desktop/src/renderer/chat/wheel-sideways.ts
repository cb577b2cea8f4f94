import type { WheelEvent } from "react";

/** For a row without a scroll bar: a mouse has only its wheel to reach what is out of sight. */
export function wheelSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0) currentTarget.scrollLeft += deltaY;
}
