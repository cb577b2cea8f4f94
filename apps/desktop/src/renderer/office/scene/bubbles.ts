import { OFFICE_ART_BOX } from "../../pets/art/art-box.ts";
import { byBubblePriority } from "../model/derive.ts";
import type { CharacterBubble, OfficeModel } from "../model/model.ts";
import type { OfficeLayout, Point } from "../room/layout.ts";

const BUBBLE_MIN_W = { compact: 160, roomy: 240 };
const BUBBLE_LINE_H = { compact: 14, roomy: 15 };
const BUBBLE_EDGE_INSET = 8;
const BUBBLE_TOP_INSET = 2;
/** The border above and below, and the padding, which a single line does without. */
const BUBBLE_BORDER_H = 2;
const BUBBLE_PADDING_H = 4;
const BUBBLE_TAIL_H = { speech: 6, thought: 14 };

/** In art pixels, from the character's middle. */
const BADGE_INSET = 14;

export interface BubblePlace {
  /** From the character's feet. */
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly lineHeight: number;
  /** Between two rows of desks there may be room for one line only. */
  readonly lines: 1 | 2;
}

/** From the character's feet. */
export function placeBadge(height: number, { px }: OfficeLayout) {
  const side = 12 + 2 * px;
  return { left: BADGE_INSET * px, top: -height - side / 2, side };
}

/**
 * Over the head, and inside the scene. One that nobody has asked for leaves the names of the row
 * above and the neighbours' badges in sight.
 */
export function placeBubble(
  { line, tone }: CharacterBubble,
  feet: Point,
  height: number,
  layout: OfficeLayout,
  isAskedFor: boolean,
): BubblePlace {
  const lineHeight = BUBBLE_LINE_H[layout.dense ? "compact" : "roomy"];
  const boxH = (lines: number) =>
    lines * lineHeight + BUBBLE_BORDER_H + (lines === 2 ? BUBBLE_PADDING_H : 0);
  const highest = isAskedFor ? BUBBLE_TOP_INSET - feet.y : endOfNames(feet, layout);
  const lines = line && (isAskedFor || highest + boxH(2) <= -height) ? 2 : 1;
  // Its own badge stays in sight too.
  const gap = Math.max(BUBBLE_TAIL_H[tone], -height - placeBadge(height, layout).top + 1);
  const { left, width } = spanOf(feet.x, layout, isAskedFor);
  return {
    left: left - feet.x,
    top: Math.max(highest, -height - gap - boxH(lines)),
    width,
    lineHeight,
    lines,
  };
}

/** Whose bubble shows without the pointer or the focus: in a row of desks no two overlap. */
export function pickBubbles(
  { characters, bubbleQueue }: OfficeModel,
  layout: OfficeLayout,
): ReadonlySet<string> {
  const next = bubbleQueue.slice(0, layout.bubbleCap);
  const picked: { agentId: string; row: number; left: number; right: number }[] = [];
  const candidates = characters.filter(({ agentId }) => next.includes(agentId));
  for (const character of candidates.sort(byBubblePriority)) {
    const { row = 0, anchor } = layout.desks[characters.indexOf(character)] ?? {};
    const { left, width } = spanOf(anchor?.x ?? 0, layout, false);
    const right = left + width;
    const overlaps = picked.some((one) => one.row === row && one.left < right && left < one.right);
    if (!overlaps) picked.push({ agentId: character.agentId, row, left, right });
  }
  return new Set(picked.map(({ agentId }) => agentId));
}

/** Where the name plates of the row above end; in the first row, the top of the scene. */
function endOfNames({ y }: Point, { desks, aisles, px }: OfficeLayout): number {
  const row = desks.find(({ anchor }) => anchor.y === y)?.row ?? 0;
  const aisle = aisles[row - 1];
  return aisle ? -OFFICE_ART_BOX.figure * px - aisle.h : BUBBLE_TOP_INSET - y;
}

function spanOf(x: number, layout: OfficeLayout, isAskedFor: boolean) {
  const { cell, scene, dense } = layout;
  const badge = placeBadge(0, layout);
  const reach = isAskedFor ? scene.w : cell.w - 2;
  const start = Math.max(BUBBLE_EDGE_INSET, x + badge.left + badge.side - reach);
  const end = Math.min(scene.w - BUBBLE_EDGE_INSET, x + badge.left + reach);
  const width = Math.max(
    0,
    Math.min(end - start, Math.max(cell.w, BUBBLE_MIN_W[dense ? "compact" : "roomy"])),
  );
  return { left: Math.max(start, Math.min(Math.round(x - width / 2), end - width)), width };
}
