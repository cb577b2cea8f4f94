import { PixelArt } from "./pixel-art.tsx";

/** The HQ while everybody sleeps; its lights go on floor by floor. */
export function HqAtNight({ scale = 5, floorsLit = 3 }: { scale?: number; floorsLit?: number }) {
  const floors = [1, 2, 3].map((floor) => [
    floor,
    floor <= floorsLit ? "var(--color-warn)" : "var(--color-line)",
  ]);
  const palette = { ...night, ...Object.fromEntries(floors) };
  return <PixelArt rows={hq} palette={palette} scale={scale} className="mx-auto" />;
}

export function BrokenScreen() {
  return <PixelArt rows={screen} palette={screenColours} scale={5} />;
}

const night = {
  s: "var(--color-ink-faint)",
  m: "var(--color-ink)",
  a: "var(--color-bad)",
  w: "var(--color-line-strong)",
  r: "var(--color-ink-faint)",
  d: "var(--color-accent)",
  t: "var(--color-line)",
  g: "var(--color-line)",
};

const hq = [
  "........................a...........................",
  "....s...................w...................mmm.....",
  "........................w.......s..........mmm......",
  "............s.......rrrrrrrrr..............mm.......",
  "....................wwwwwwwww..............mmm......",
  "..s.................w33www33w........s......mmm.....",
  "....................w33www33w.......................",
  "..............rrrrrrwwwwwwwwwrrrrrr.............s...",
  "..............wwwwwwwwwwwwwwwwwwwww.................",
  ".......t......w22ww22ww22ww22ww22ww......t..........",
  "......ttt.....w22ww22ww22ww22ww22ww.....ttt.....t...",
  "......ttt.....wwwwwwwwwwwwwwwwwwwww.....ttt....ttt..",
  ".......t......w11ww11wwdddww11ww11w......t.....ttt..",
  ".......t......w11ww11wwdddww11ww11w......t......t...",
  "gggggggggggggggggggggggggggggggggggggggggggggggggggg",
];

const screenColours = {
  f: "var(--color-line-strong)",
  g: "var(--color-ink-faint)",
  e: "var(--color-bad)",
};

const screen = [
  "ffffffffffffffff",
  "f..............f",
  "f...e.e..e.e...f",
  "f....e....e....f",
  "f...e.e..e.e...f",
  "f..............f",
  "f.....gggg.....f",
  "f....g....g....f",
  "f..............f",
  "ffffffffffffffff",
  "......ffff......",
  "....ffffffff....",
];
