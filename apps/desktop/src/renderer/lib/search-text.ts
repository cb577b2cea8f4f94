/** As people search: neither capitals nor accents matter. */
export const holdsText = (text: string, wanted: string): boolean =>
  plain(text).includes(plain(wanted));

const plain = (text: string): string => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();
