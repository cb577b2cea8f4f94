/**
 * The number that was typed, with either decimal separator; NaN for anything else. A field of the
 * browser's own for numbers drops a comma where the system's language has a point.
 */
export const typedNumber = (text: string): number =>
  /^\s*\d+(?:[.,]\d{1,2})?\s*$/.test(text) ? Number(text.replace(",", ".")) : Number.NaN;
