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

/** A gear, and the same gear half a tooth further. */
export const GEAR = [
  `
  .....===.....
  .....===.....
  ..==.===.==..
  ..=========..
  ...=======...
  =====...=====
  =====...=====
  =====...=====
  ...=======...
  ..=========..
  ..==.===.==..
  .....===.....
  .....===.....`,
  `
  .............
  ...==...==...
  ...===.===...
  .===========.
  .===========.
  ..===...===..
  ...==...==...
  ..===...===..
  .===========.
  .===========.
  ...===.===...
  ...==...==...
  .............`,
] as const;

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
