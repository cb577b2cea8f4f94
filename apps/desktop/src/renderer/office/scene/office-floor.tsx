/*
 * Draws the room from the layout alone, so the memo spares it when characters change. Paint runs
 * from the floor tiles and their wash through carpets and decor to desks and pantry. The decor is
 * computed first, since the nooks are fitted to its result, and both yield pieces that are then
 * drawn together. Desks and chairs carry a depth taken from their anchor, which lets characters
 * come between them.
 */
import { Fragment, memo } from "react";
import { DESK_COVER, OFFICE_ART_BOX } from "../../pets/art/art-box.ts";
import { resolveFurniture } from "../../pets/art/resolve.ts";
import { computeDecor } from "../room/decor.ts";
import type { OfficeLayout, Point, Size } from "../room/layout.ts";
import { computeNooks, hallRunners } from "../room/nooks.ts";
import type { DecorPiece } from "../room/placing.ts";
import { Carpet, DeskCarpets, Light } from "./ambience.tsx";
import { Pantry } from "./pantry.tsx";
import { boxStyle, Piece, PieceShadow, tileStyle } from "./pieces.tsx";

/** In art pixels. */
const CHAIR_SINK = 1;
/**
 * From the bottom up: a piece's index here is its rank when the decor is sorted for painting.
 */
const LAYERS = ["rug", "floor", "wall"];

/**
 * The room without its people. It has no depth of its own: desks, chairs and characters cover one
 * another by the line on which they stand.
 */
export const OfficeFloor = memo(function OfficeFloor({ layout }: { layout: OfficeLayout }) {
  return (
    <div
      aria-hidden
      className="pointer-events-none absolute inset-0 bg-room-panel"
      style={tileStyle(resolveFurniture("floor"), layout.px)}
    >
      <div className="absolute inset-0 bg-linear-to-b from-room-wash to-room-shadow/60" />
      <DeskCarpets layout={layout} />
      <Decor layout={layout} />
      {layout.desks.map(({ row, col, anchor }) => (
        <Desk key={`${row},${col}`} anchor={anchor} layout={layout} />
      ))}
      <Pantry layout={layout} />
    </div>
  );
});

function Decor({ layout }: { layout: OfficeLayout }) {
  const { px } = layout;
  const decor = computeDecor(layout, resolveFurniture);
  // The panel of a low wall can come out at zero or less, which is why it is tested before it is
  // drawn. A partition gets a border of one art pixel on its lit edge.
  const { wall, partitions } = decor;
  const nooks = computeNooks(layout, decor, resolveFurniture);
  const carpets = [...hallRunners(layout), ...nooks.map(({ carpet }) => carpet)];
  // Lights are drawn from this list before any piece is, so they fall on floor and carpets and the
  // furniture covers them.
  const pieces = [decor, ...nooks].flatMap((part) => part.pieces);
  // The sort is stable and makes a copy: within a layer, pieces keep the order in which decor and
  // nooks gave them.
  const layered = pieces.toSorted((a, b) => LAYERS.indexOf(a.on) - LAYERS.indexOf(b.on));
  return (
    <>
      <div
        className="absolute inset-x-0 top-0 flex flex-col justify-end border-room-rail bg-room-wall"
        style={{
          height: wall.h,
          borderTopWidth: px,
          backgroundImage: `repeating-linear-gradient(to right, transparent 0 ${6 * px}px, var(--color-room-stripe) 0 ${12 * px}px)`,
          boxShadow: `0 ${3 * px}px var(--color-room-shadow)`,
        }}
      >
        {wall.panel > 0 && (
          <div
            className="border-room-rail bg-room-panel"
            style={{ height: wall.panel, borderTopWidth: px }}
          />
        )}
        <div
          className="border-room-outline bg-room-skirting"
          style={{ height: wall.skirting, borderBottomWidth: px }}
        />
      </div>
      {carpets.map((box) => (
        <Carpet key={`${box.x},${box.y}`} box={box} px={px} warm />
      ))}
      {pieces.map((piece) => (
        <Light key={keyOf(piece)} from={piece} wall={wall} px={px} />
      ))}
      {partitions.map((strip) => (
        <div
          key={strip.x}
          className="absolute border-room-rail bg-room-skirting"
          style={{
            ...boxStyle(strip),
            [strip.lit === "left" ? "borderLeftWidth" : "borderRightWidth"]: px,
          }}
        />
      ))}
      {layered.map((piece) => {
        // Art may be absent, so the foot is read with care. Pieces on the floor alone get a
        // shadow, drawn just before the piece so that it lies beneath.
        const art = resolveFurniture(piece.name);
        return (
          <Fragment key={keyOf(piece)}>
            {piece.on === "floor" && <PieceShadow box={piece} px={px} foot={art?.foot} />}
            <Piece art={art} box={piece} />
          </Fragment>
        );
      })}
    </>
  );
}

/**
 * The position belongs to the key because the same furniture can occur more than once.
 */
const keyOf = ({ name, x, y }: DecorPiece): string => `${name},${x},${y}`;

function Desk({ anchor: { x, y }, layout }: { anchor: Point; layout: OfficeLayout }) {
  const { px } = layout;
  const [desk, chair] = [resolveFurniture("desk"), resolveFurniture("chair")];
  // Centres on the anchor, with the top given in art pixels from the line of the feet. Rounding
  // down keeps whole pixels: a width of 33 at px 3 is 99 and starts 49 to the left.
  const centred = ({ w, h }: Size, top: number) => ({
    x: x - Math.floor((w * px) / 2),
    y: y + top * px,
    w: w * px,
    h: h * px,
  });
  // The desk starts DESK_COVER above the line. Around a character with its feet on y, the chair at
  // y - 1 lies behind and the desk at y + 1 in front. A chair 20 high starts at -19, so its foot
  // is one art pixel below the line.
  const box = centred(OFFICE_ART_BOX.desk, -DESK_COVER);
  return (
    <>
      <PieceShadow box={box} px={px} foot={desk?.foot} />
      {chair && <Piece art={chair} box={centred(chair, CHAIR_SINK - chair.h)} depth={y - 1} />}
      <Piece art={desk} box={box} depth={y + 1} />
    </>
  );
}
