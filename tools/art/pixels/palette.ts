import type { Colour } from "./canvas.ts";

/** One material in the light from the upper left. Shades lean to violet and lights to yellow. */
export interface Ramp {
  readonly outline: Colour;
  readonly shade: Colour;
  readonly base: Colour;
  readonly light: Colour;
}

export function ramp(outline: Colour, shade: Colour, base: Colour, light: Colour): Ramp {
  return { outline, shade, base, light };
}

const INK = "#2a1f38";
const SHINE = "#ffffff";
export const BLUSH = "#ff8f9f";

/** The colours of the office's characters. */
export const COLOURS = {
  blue: ramp("#1d2a66", "#3a63cf", "#5590f2", "#8fc0ff"),
  mint: ramp("#1b5148", "#4dba96", "#84e3b4", "#c4f7d4"),
  orange: ramp("#6b2a14", "#dd6f28", "#fb9a3c", "#ffc673"),
  purple: ramp("#351a62", "#7a4bc7", "#a370ea", "#cba3fa"),
  pink: ramp("#6e2450", "#e377ad", "#fba5c8", "#ffd5e3"),
  yellow: ramp("#6b4312", "#e8a72c", "#fdd448", "#fff09a"),
  teal: ramp("#0f3d4a", "#1b8f98", "#2ebfb8", "#7ae6d3"),
  red: ramp("#56142b", "#bb3145", "#ec5252", "#ff8b78"),
  lime: ramp("#2f4d17", "#72b033", "#a5dc4a", "#d6f484"),
  lavender: ramp("#3f3170", "#9886dc", "#c0b0f5", "#e4dbff"),
  coral: ramp("#6a2230", "#e06462", "#fc8f7b", "#ffbfa3"),
  sky: ramp("#1c4370", "#4ea5dd", "#80d0f7", "#c0eeff"),
} as const;

export const WHITE = ramp("#4a4666", "#c6c8de", "#f1f1f7", "#ffffff");
export const CHARCOAL = ramp("#17141f", "#302d42", "#46435c", "#686683");
export const STEEL = ramp("#33364d", "#838ba6", "#b0b9cc", "#dfe6f0");
const GREEN = ramp("#173f2b", "#2f8748", "#4cb356", "#8fdc73");
const NAVY = ramp("#141735", "#26326b", "#37499a", "#566fc2");
export const WOOD = ramp("#45251c", "#8f5a34", "#b97d45", "#dba566");
export const CREAM = ramp("#66432f", "#dcb98c", "#f5dfb4", "#fff5dc");
export const BROWN = ramp("#2b1719", "#54332a", "#774a35", "#9a6845");
const OLIVE = ramp("#212b18", "#485c2e", "#687f3e", "#90a75a");

/** The letters of a stamp. */
export const MATERIALS: Readonly<Record<string, Ramp>> = {
  a: OLIVE,
  b: COLOURS.blue,
  c: COLOURS.sky,
  d: WOOD,
  e: BROWN,
  g: GREEN,
  k: CHARCOAL,
  l: COLOURS.lime,
  n: NAVY,
  o: COLOURS.orange,
  p: COLOURS.pink,
  q: COLOURS.teal,
  r: COLOURS.red,
  s: STEEL,
  t: CREAM,
  v: COLOURS.purple,
  w: WHITE,
  y: COLOURS.yellow,
  "#": ramp(INK, INK, INK, INK),
  "*": ramp(WHITE.outline, SHINE, SHINE, SHINE),
  // Steam has no outline.
  "^": ramp("", WHITE.shade, WHITE.shade, WHITE.shade),
  "~": ramp(INK, BLUSH, BLUSH, BLUSH),
};
