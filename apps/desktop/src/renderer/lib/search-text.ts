/** As people type: neither capitals, accents nor the shape of quotes matter. */
export const holdsText = (text: string, wanted: string): boolean =>
  plain(text).includes(plain(wanted));

/** In capitals, since "straße" is "STRASSE" there, and a Greek word ends like any other. */
const plain = (text: string): string =>
  text
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .replace(/[‘’]/g, "'")
    .replace(/[“”„]/g, '"')
    .toUpperCase();
