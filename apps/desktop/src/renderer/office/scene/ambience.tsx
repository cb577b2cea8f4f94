/*
 * Paints the flat colour and light that lie on the floor, as absolutely placed boxes scaled from
 * art pixels by px. Desk rows get cool carpets sized from the layout, through the same Carpet that
 * draws the warm ones. Light depends on a piece of decor: its name decides the shape and its box
 * the place.
 */
import { cx } from "../../ui/cx.ts";
import type { OfficeLayout, OfficeRect } from "../room/layout.ts";
import type { DecorPiece } from "../room/placing.ts";
import { deskBlock, type WallBand } from "../room/walls.ts";
import { boxStyle } from "./pieces.tsx";

/** In art pixels. */
const CARPET_BEHIND = 22;
const CARPET_BEFORE = 4;
const CARPET_DIAMOND = 8;
const SUNBEAM_H = 40;
const LAMP_GLOW = 56;

/** A runner under each row of desks. */
export function DeskCarpets({ layout }: { layout: OfficeLayout }) {
  const { desks, cell, aisles, px } = layout;
  const { left } = deskBlock(layout);
  return aisles.map((aisle, row) => {
    const inRow = desks.filter((desk) => desk.row === row);
    // At px 2, with desks anchored at 200 and their aisle at 220, the carpet starts at 156 and is
    // 72 high, ending 8 inside the aisle. A row that is not full gets a shorter carpet.
    const y = (inRow[0]?.anchor.y ?? aisle.y) - CARPET_BEHIND * px;
    const box = { x: left, y, w: inRow.length * cell.w, h: aisle.y + CARPET_BEFORE * px - y };
    return <Carpet key={aisle.y} box={box} px={px} />;
  });
}

/** Cool where the work is done, and warm where it rests. */
export function Carpet({ box, px, warm }: { box: OfficeRect; px: number; warm?: boolean }) {
  // The negative outline offset draws the dashes inside the box like a hem, and an outline takes
  // no room in the layout.
  return (
    <div
      className={cx(
        "absolute outline-dashed",
        warm ? "bg-room-runner outline-room-rail/60" : "bg-room-carpet outline-room-hem",
      )}
      style={{
        ...boxStyle(box),
        ...(warm && {
          backgroundImage: "repeating-conic-gradient(from 45deg, #0002 0 25%, transparent 0 50%)",
          backgroundSize: `${CARPET_DIAMOND * px}px ${CARPET_DIAMOND * px}px`,
        }),
        outlineWidth: px,
        outlineOffset: -3 * px,
        boxShadow: `0 ${px}px var(--color-room-shadow)`,
      }}
    />
  );
}

/** What a window throws on the floor, and a lamp round itself. */
export function Light({ from, wall, px }: { from: DecorPiece; wall: WallBand; px: number }) {
  if (from.name === "window" || from.name === "window-tall") {
    return (
      <div
        className="absolute origin-top -skew-x-20 bg-linear-to-b from-room-light from-40%"
        style={boxStyle({ x: from.x, y: wall.h + 3 * px, w: from.w, h: SUNBEAM_H * px })}
      />
    );
  }
  if (from.name !== "floor-lamp") return null;
  const side = LAMP_GLOW * px;
  // Centred on the lamp's width and raised by a quarter of its side: at px 2 the square of 112
  // starts 28 above the lamp's top, so its middle lies 28 below it.
  const glow = { x: from.x + (from.w - side) / 2, y: from.y - side / 4, w: side, h: side };
  return (
    <div className="absolute bg-radial-[closest-side] from-room-note/30" style={boxStyle(glow)} />
  );
}
