/** As people search: neither capitals nor accents matter. */
export const holdsText = (text: string, wanted: string): boolean =>
  plain(text).includes(plain(wanted));

/** In capitals, since "straße" is "STRASSE" there, and a Greek word ends like any other. */
const plain = (text: string): string => text.normalize("NFD").replace(/\p{M}/gu, "").toUpperCase();
