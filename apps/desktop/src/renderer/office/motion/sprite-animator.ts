import type { ResolveSheet, SpriteSheet } from "../art/resolve.ts";
import type { SheetPose } from "../art/sheets.ts";
import { TICK_MS } from "../room/walk.ts";
import type { Ticker } from "./ticker.ts";

const WARM_POSES: readonly SheetPose[] = ["typing", "idle", "needs", "done", "error", "walk"];

interface SpriteNode {
  readonly el: HTMLElement;
  readonly sheet: SpriteSheet;
  readonly row: number;
  /** Scene pixels for one art pixel. */
  readonly scale: number;
  readonly animated: boolean;
}

export interface SpriteAnimator {
  /** Takes over the element's background until the answer is called. */
  register(node: SpriteNode): () => void;
}

/** Writes the frames straight to the elements: a tick draws no component. */
export function createSpriteAnimator(ticker: Ticker): SpriteAnimator {
  /** With the frame that each one shows. */
  const looping = new Map<SpriteNode, number>();
  let unsubscribe: (() => void) | null = null;

  function tick(now: number): void {
    for (const [node, shown] of looping) {
      const index = frameIndex(now, node.sheet);
      if (index === shown) continue;
      node.el.style.backgroundPosition = framePosition(node, index);
      looping.set(node, index);
    }
  }

  return {
    register(node) {
      const { el, sheet, scale, animated } = node;
      const { url, frameW, frameH, frames, rows } = sheet;
      el.style.backgroundImage = `url("${url}")`;
      el.style.backgroundSize = `${frameW * frames * scale}px ${frameH * rows * scale}px`;
      el.style.backgroundPosition = framePosition(node, 0);
      if (animated && frames > 1) {
        looping.set(node, 0);
        unsubscribe ??= ticker.subscribe(tick);
      }
      return () => {
        looping.delete(node);
        if (looping.size > 0) return;
        unsubscribe?.();
        unsubscribe = null;
      };
    },
  };
}

/** The pictures are kept, so that the browser keeps them too. */
const warmed = new Map<string, HTMLImageElement>();

/** Loads every pose of these kinds, so that nobody blinks out at a first step or cheer. */
export function warmSheets(kinds: readonly string[], resolveSheet: ResolveSheet): void {
  for (const { url } of kinds.flatMap((kind) => WARM_POSES.map((p) => resolveSheet(kind, p)))) {
    if (!warmed.has(url)) warmed.set(url, Object.assign(new Image(), { src: url }));
  }
}

/** By the wall clock, so that all sprites of one pace move in step. */
function frameIndex(now: number, { fps, frames }: SpriteSheet): number {
  return Math.floor((Math.round(now / TICK_MS) * TICK_MS * fps) / 1000) % frames;
}

const framePosition = ({ sheet, row, scale }: SpriteNode, index: number): string =>
  `${-index * sheet.frameW * scale}px ${-row * sheet.frameH * scale}px`;
