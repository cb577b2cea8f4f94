import { PixelArt } from "./pixel-art.tsx";

const rows = [
  "...oooooo...",
  "..oooooooo..",
  ".ooo....ooo.",
  "ooo......ooo",
  "oo..e..e..oo",
  "oo..e..e..oo",
  "oo........oo",
  "ooo......ooo",
  ".ooo....ooo.",
  "..oooooooo..",
  "...oooooo...",
];

const palette = { o: "var(--color-ink)", e: "var(--color-accent)" };

/** The "o" of orvanta, which looks back at you. */
export function BrandMark({ scale = 4 }: { scale?: number }) {
  return <PixelArt rows={rows} palette={palette} scale={scale} label="orvanta" />;
}
