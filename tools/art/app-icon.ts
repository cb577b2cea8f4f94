import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Colour, drawPng } from "./png.ts";

/** The application's icon, 512 by 512: the "o" that looks back at you. Keep the file it writes. */
const rows = [
  "..############..",
  ".##############.",
  "################",
  "#####oooooo#####",
  "####oooooooo####",
  "###ooo####ooo###",
  "###oo######oo###",
  "###oo#e##e#oo###",
  "###oo#e##e#oo###",
  "###oo######oo###",
  "###ooo####ooo###",
  "####oooooooo####",
  "#####oooooo#####",
  "################",
  ".##############.",
  "..############..",
];

const palette: Record<string, Colour> = {
  "#": [0x0a, 0x0a, 0x0a, 255],
  o: [0xed, 0xed, 0xf0, 255],
  e: [0x93, 0xa5, 0xff, 255],
};

writeFileSync(
  join(import.meta.dirname, "../../apps/desktop/build/icon.png"),
  drawPng(rows, palette, 32),
);
