/** What a character and a pet hold up or give off to show how things stand. */

export const QUESTION = `
  .yyyyyyyyy.
  yyyy####yyy
  yyy##yy##yy
  yyyyyyy##yy
  yyyyyy##yyy
  yyyyy##yyyy
  yyyyyyyyyyy
  yyyyy##yyyy
  .yyyyyyyyy.`;

/** A small window in which three lines are written; after seven steps they are complete. */
export function writing(step: number): string {
  const lines = ["nnnnn.nn", "nn.nnnnn", "nnnnn"].map((line, i) => {
    const written = line.slice(0, Math.max(0, 5 + step * 3 - i * 8));
    return `bw${written.padEnd(9, "w").replaceAll(".", "w")}b`;
  });
  const blank = " bwwwwwwwwwwb ";
  return `bbbbbbbbbbbb b*b*bbbbbbbb bbbbbbbbbbbb ${blank}${lines.join(blank)}${blank} bbbbbbbbbbbb`;
}

export const TICK = `
  .......gg
  ......ggg
  gg...ggg.
  ggg.ggg..
  .ggggg...
  ..ggg....`;

export const WARNING = `
  .....rr.....
  ....rrrr....
  ....r**r....
  ...rr**rr...
  ...rr**rr...
  ..rrr**rrr..
  ..rrrrrrrr..
  .rrrr**rrrr.
  rrrrrrrrrrrr`;

export const SWEAT = `
  ..c..
  .ccc.
  c*ccc
  c*ccc
  .ccc.`;

export const SPARKLE = `
  ..y..
  ..y..
  yy*yy
  ..y..
  ..y..`;

export const TWINKLE = `
  .y.
  y*y
  .y.`;
