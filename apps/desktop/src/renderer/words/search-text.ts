/** As people type: neither capitals, accents nor the shape of quotes matter. */
export const holdsText = (text: string, wanted: string): boolean =>
  plain(text).includes(plain(wanted));

/** In capitals, since "straße" is "STRASSE" there, and a Greek word ends like any other. */
const plain = (text: string): string =>
  // Of thousands of names most need no more, and each letter typed looks through all of them.
  (isAscii(text) ? text : unadorned(text)).toUpperCase();

const isAscii = (text: string): boolean => !/[^\0-\x7f]/.test(text);

const unadorned = (text: string): string =>
  text.normalize("NFKD").replace(/\p{M}/gu, "").replace(/[‘’]/g, "'").replace(/[“”„]/g, '"');
