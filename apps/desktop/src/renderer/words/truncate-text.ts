/** The beginning of a text, at most so long, and never with half an emoji at its end. */
export const truncateText = (text: string, max: number): string =>
  text.length <= max ? text : text.slice(0, max).replace(/[\uD800-\uDBFF]$/, "");

/** The text or, where it is longer, its beginning. */
export const shorten = (text: string, max: number): string =>
  text.length > max ? `${truncateText(text, max - 1).trimEnd()}…` : text;
