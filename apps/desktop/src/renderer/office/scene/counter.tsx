/*
 * Fills the free stretch of the pantry's wall, from a given left edge to the right margin, with
 * whole cupboard doors and sets pieces over them. The number of doors decides everything else: the
 * width, whether there is a counter at all, and how many pieces it carries.
 */
import type { FurnitureName } from "../../pets/art/furniture.ts";
import { resolveFurniture } from "../../pets/art/resolve.ts";
import { type OfficeLayout, pantryFeetLine } from "../room/layout.ts";
import { boxStyle, Piece } from "./pieces.tsx";

/** In art pixels. */
const DOOR_W = 16;
const CUPBOARD_H = 15;
const WORKTOP_H = 4;
const MARGIN = 4;

/** Each with its height over the worktop. A short counter has the first few. */
const OVER_THE_COUNTER: readonly (readonly [FurnitureName, number])[] = [
  ["noticeboard", 9],
  ["picture", 8],
  ["plant-small", -2],
  ["clock", 8],
  ["whiteboard", 8],
];

/** Cupboards along what the pantry's pieces leave of its wall. */
export function Counter({ left, layout }: { left: number; layout: OfficeLayout }) {
  const { pantry, px } = layout;
  const right = pantry.x + pantry.w - MARGIN * px;
  const doors = Math.floor((right - left) / (DOOR_W * px));
  // Also ends the case where no stretch is left and the count is negative.
  if (doors < 2) return null;
  const w = doors * DOOR_W * px;
  const h = (CUPBOARD_H + WORKTOP_H) * px;
  // Set against the right margin, so the remainder stays free on the left. At px 2 a stretch of
  // 200 holds 6 doors of 32, leaving 8, and has places for 3 pieces.
  const box = { x: right - w, y: pantryFeetLine(layout) + 2 * px - h, w, h };
  const places = Math.min(OVER_THE_COUNTER.length, Math.floor(doors / 2));

  return (
    <>
      <div
        className="absolute flex border-room-rail bg-room-cupboard"
        style={{
          ...boxStyle(box),
          borderTopWidth: WORKTOP_H * px,
          boxShadow: `0 0 0 ${px}px var(--color-room-outline), 0 ${3 * px}px var(--color-room-shadow)`,
        }}
      >
        {Array.from({ length: doors }, (_, door) => door).map((door) => (
          <CupboardDoor key={door} opensLeft={door % 2 === 0} px={px} />
        ))}
      </div>
      {OVER_THE_COUNTER.slice(0, places).map(([name, lift], place) => {
        const art = resolveFurniture(name);
        // Its place stays empty, and the other pieces do not move up.
        if (!art) return null;
        // Each piece is centred in an equal share: 6 doors are 96 art pixels, so 3 pieces centre
        // on 16, 48 and 80. Rounding comes before the scaling, to stay on the art's grid.
        const x = box.x + Math.round(((place + 0.5) * doors * DOOR_W) / places - art.w / 2) * px;
        const y = box.y - (lift + art.h) * px;
        return <Piece key={x} art={art} box={{ x, y, w: art.w * px, h: art.h * px }} />;
      })}
    </>
  );
}

/**
 * Even doors have the handle on the right and odd ones on the left, so the handles of a pair meet.
 * There is no left border, as the neighbour's right one draws the line between them.
 */
function CupboardDoor({ opensLeft, px }: { opensLeft: boolean; px: number }) {
  return (
    <div
      className="relative flex-1 border-room-shadow"
      style={{ borderWidth: `${2 * px}px ${px}px ${2 * px}px 0` }}
    >
      <div
        className="absolute bg-room-paper"
        style={{ [opensLeft ? "right" : "left"]: 2 * px, top: 2 * px, width: px, height: 3 * px }}
      />
    </div>
  );
}
