import { memo, useLayoutEffect, useRef } from "react";
import { cx } from "../ui/cx.ts";
import type { SpriteSheet } from "./art/resolve.ts";

/**
 * One row of a sheet behind a window of one frame's size, standing on its parent's origin. The
 * browser shifts it from frame to frame by itself: a frame written by script would cost the page's
 * thread a pass over the whole room.
 */
export const Sprite = memo(function Sprite({
  sheet,
  row,
  px,
  animated,
  dimmed,
}: {
  sheet: SpriteSheet;
  row: number;
  px: number;
  animated: boolean;
  dimmed: boolean;
}) {
  const strip = useRef<HTMLSpanElement>(null);
  const { url, frames, rows, fps, baseline } = sheet;
  const [width, height] = [sheet.frameW * px, sheet.frameH * px];
  const loops = animated && frames > 1;
  // The last column of a frame is empty; at an odd zoom the next frame would show there.
  const shown = width - px;

  useLayoutEffect(() => {
    if (!loops) return;
    const loop = strip.current?.animate(
      { transform: ["translateX(0)", `translateX(${-frames * width}px)`] },
      { duration: (frames * 1000) / fps, easing: `steps(${frames})`, iterations: Infinity },
    );
    if (!loop) return;
    // All count from the same moment, so that sprites of one pace move in step.
    loop.startTime = 0;
    return () => loop.cancel();
  }, [loops, frames, fps, width]);

  return (
    <span
      // Only what moves is clipped: every clip adds to the cost of each change in the room.
      className={cx(
        "pointer-events-none absolute",
        loops && "overflow-clip",
        dimmed && "opacity-70 grayscale",
      )}
      style={{ left: Math.round(-width / 2), top: -(baseline + 1) * px, width: shown, height }}
    >
      <span
        ref={strip}
        className="block"
        style={{
          width: loops ? frames * width : shown,
          height,
          backgroundImage: `url("${url}")`,
          backgroundSize: `${frames * width}px ${rows * height}px`,
          backgroundPositionY: -row * height,
        }}
      />
    </span>
  );
});
