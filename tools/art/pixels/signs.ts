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

export const TICK = `
  .......gg
  ......ggg
  gg...ggg.
  ggg.ggg..
  .ggggg...
  ..ggg....`;

export const WARNING = `
  ....rr....
  ...rrrr...
  ...r**r...
  ..rr**rr..
  ..rr**rr..
  .rrrrrrrr.
  .rrr**rrr.
  rrrrrrrrrr`;

export const SWEAT = `
  .c.
  .c.
  c*c
  ccc
  .c.`;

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
