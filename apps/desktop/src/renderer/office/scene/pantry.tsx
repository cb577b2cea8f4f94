import { Fragment } from "react";
import { OFFICE_ART_BOX } from "../../pets/art/art-box.ts";
import { PANTRY_ITEM_GAP, PANTRY_PIECES } from "../../pets/art/furniture.ts";
import { resolveFurniture } from "../../pets/art/resolve.ts";
import { type OfficeLayout, PANTRY_ITEMS_X, pantryFeetLine } from "../room/layout.ts";
import { Counter } from "./counter.tsx";
import { boxStyle, Piece, PieceShadow, tileStyle } from "./pieces.tsx";

/** In art pixels. */
const PANTRY_ITEM_W = 24;
const SPLASH_TILE = 8;
const CAP_H = 4;

export function Pantry({ layout }: { layout: OfficeLayout }) {
  const { pantry, px } = layout;
  const feet = pantryFeetLine(layout);
  const cap = CAP_H * px;
  const grout = `var(--color-room-grout) ${px}px, transparent 0`;
  const pieces = pantryPieces(layout);
  const piecesEnd = Math.max(...pieces.map(({ box }) => box.x + box.w));
  // Before the first piece the wall is open: that is the door.
  const wall = {
    x: pantry.x + PANTRY_ITEMS_X,
    y: pantry.y,
    w: Math.max(0, pantry.w - PANTRY_ITEMS_X),
    h: feet - pantry.y,
  };

  return (
    <>
      <div
        className="absolute bg-room-grout"
        style={{ ...boxStyle(pantry), ...tileStyle(resolveFurniture("pantry-floor"), px) }}
      >
        <div className="size-full bg-room-wash" />
      </div>
      <div
        className="absolute bg-room-tile"
        style={{
          ...boxStyle(wall),
          backgroundImage: `linear-gradient(to top, ${grout}), linear-gradient(to right, ${grout})`,
          backgroundSize: `${SPLASH_TILE * px}px ${SPLASH_TILE * px}px`,
          backgroundPosition: "left bottom",
          boxShadow: `0 ${2 * px}px var(--color-room-shadow), ${-px}px 0 var(--color-room-skirting)`,
        }}
      />
      <div
        className="absolute border-room-rail bg-room-skirting"
        style={{ ...boxStyle({ ...wall, h: cap }), borderTopWidth: px }}
      />
      <div
        className="absolute rounded-small bg-room-plate px-1 font-pixel text-room-note text-small leading-4"
        style={{ left: pantry.x + 8, top: pantry.y + cap + 2 }}
      >
        Pantry
      </div>
      <Counter left={piecesEnd + PANTRY_ITEM_GAP * px} layout={layout} />
      {pieces.map(({ name, art, box }) => (
        <Fragment key={name}>
          <PieceShadow box={box} px={px} />
          <Piece art={art} box={{ ...box, y: box.y + (art?.foot ?? 0) * px }} depth={feet} />
        </Fragment>
      ))}
    </>
  );
}

function pantryPieces(layout: OfficeLayout) {
  const { pantry, px } = layout;
  let x = pantry.x + PANTRY_ITEMS_X;
  return PANTRY_PIECES.map((name) => {
    const art = resolveFurniture(name);
    const [w, h] = [(art?.w ?? PANTRY_ITEM_W) * px, (art?.h ?? OFFICE_ART_BOX.pantry) * px];
    const box = { x, y: pantryFeetLine(layout) - h, w, h };
    x += w + PANTRY_ITEM_GAP * px;
    return { name, art, box };
  });
}
