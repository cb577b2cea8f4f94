import { PixelArt } from "./pixel-art.tsx";

/** The HQ with its lights on while everybody sleeps. */
export function HqAtNight({ scale = 5 }: { scale?: number }) {
  return <PixelArt rows={hq} palette={night} scale={scale} className="mx-auto" />;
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
  l: "var(--color-warn)",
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
  "..s.................wllwwwllw........s......mmm.....",
  "....................wllwwwllw.......................",
  "..............rrrrrrwwwwwwwwwrrrrrr.............s...",
  "..............wwwwwwwwwwwwwwwwwwwww.................",
  ".......t......wllwwllwwllwwllwwllww......t..........",
  "......ttt.....wllwwllwwllwwllwwllww.....ttt.....t...",
  "......ttt.....wwwwwwwwwwwwwwwwwwwww.....ttt....ttt..",
  ".......t......wllwwllwwdddwwllwwllw......t.....ttt..",
  ".......t......wllwwllwwdddwwllwwllw......t......t...",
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
