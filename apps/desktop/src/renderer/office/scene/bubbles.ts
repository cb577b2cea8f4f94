import { byBubblePriority } from "../model/derive.ts";
import type { CharacterBubble, CharacterModel } from "../model/model.ts";
import type { OfficeLayout, Point } from "../room/layout.ts";

const BUBBLE_MIN_W = { compact: 160, roomy: 240 };
const BUBBLE_LINE_H = { compact: 14, roomy: 15 };
const BUBBLE_EDGE_INSET = 8;
const BUBBLE_TOP_INSET = 2;
/** Border and padding, above and below. */
const BUBBLE_CHROME_H = 6;
const BUBBLE_TAIL_H = { speech: 6, thought: 14 };

export interface BubblePlace {
  /** From the character's feet. */
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly lineHeight: number;
}

/** Over the head, and inside the scene. */
export function placeBubble(
  { line, tone }: CharacterBubble,
  feet: Point,
  height: number,
  layout: OfficeLayout,
): BubblePlace {
  const lineHeight = BUBBLE_LINE_H[layout.dense ? "compact" : "roomy"];
  const needed = (line ? 2 : 1) * lineHeight + BUBBLE_CHROME_H + BUBBLE_TAIL_H[tone];
  return {
    left: bubbleLeft(feet.x, layout) - feet.x,
    top: feet.y - height >= needed ? -height - needed : BUBBLE_TOP_INSET - feet.y,
    width: bubbleWidth(layout),
    lineHeight,
  };
}

/** Whose bubble shows without the pointer or the focus: in a row of desks no two overlap. */
export function pickBubbles(
  characters: readonly CharacterModel[],
  layout: OfficeLayout,
): ReadonlySet<string> {
  const width = bubbleWidth(layout);
  const picked: { agentId: string; row: number; left: number }[] = [];
  const candidates = characters.filter(({ bubbleVisible }) => bubbleVisible);
  for (const character of candidates.sort(byBubblePriority)) {
    const desk = layout.desks[characters.indexOf(character)];
    const [row, left] = [desk?.row ?? 0, bubbleLeft(desk?.anchor.x ?? 0, layout)];
    const overlaps = picked.some((one) => one.row === row && Math.abs(one.left - left) < width);
    if (!overlaps) picked.push({ agentId: character.agentId, row, left });
  }
  return new Set(picked.map(({ agentId }) => agentId));
}

const bubbleWidth = ({ cell, scene, dense }: OfficeLayout): number =>
  Math.min(
    Math.max(cell.w, BUBBLE_MIN_W[dense ? "compact" : "roomy"]),
    Math.max(0, scene.w - 2 * BUBBLE_EDGE_INSET),
  );

function bubbleLeft(x: number, layout: OfficeLayout): number {
  const width = bubbleWidth(layout);
  const furthest = layout.scene.w - width - BUBBLE_EDGE_INSET;
  return Math.max(BUBBLE_EDGE_INSET, Math.min(Math.round(x - width / 2), furthest));
}
