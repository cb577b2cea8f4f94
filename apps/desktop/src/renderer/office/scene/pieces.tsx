import type { FurnitureArt } from "../../pets/art/resolve.ts";
import type { OfficeRect, Point } from "../room/layout.ts";

/** In art pixels. */
const SHADOW_H = 6;
const SHADOW_INSET = 4;

export const boxStyle = ({ x, y, w, h }: OfficeRect) => ({ left: x, top: y, width: w, height: h });

export const tileStyle = (art: FurnitureArt | undefined, px: number) =>
  art && {
    backgroundImage: `url("${art.url}")`,
    backgroundSize: `${art.w * px}px ${art.h * px}px`,
  };

/** A piece of furniture; a plain box where its picture is missing. */
export function Piece({
  art,
  box,
  depth,
}: {
  art: FurnitureArt | undefined;
  box: OfficeRect;
  depth?: number;
}) {
  const style = { ...boxStyle(box), zIndex: depth };
  if (!art) return <div className="absolute bg-room-panel" style={style} />;
  return <img alt="" src={art.url} className="absolute max-w-none" style={style} />;
}

export function Shadow({ feet, w, px }: { feet: Point; w: number; px: number }) {
  const h = SHADOW_H * px;
  const box = { x: feet.x - Math.floor(w / 2), y: feet.y - h / 2, w, h };
  return <span className="absolute rounded-[50%] bg-room-shadow" style={boxStyle(box)} />;
}

export function PieceShadow({ box, px, foot = 0 }: { box: OfficeRect; px: number; foot?: number }) {
  const feet = { x: box.x + Math.floor(box.w / 2), y: box.y + box.h - foot * px };
  return <Shadow feet={feet} w={Math.max(px, box.w - SHADOW_INSET * px)} px={px} />;
}
