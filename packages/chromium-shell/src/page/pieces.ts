export interface Pieces {
  cut(value: unknown): string[];
  /** The value that ends with this piece, if one does. */
  join(piece: string): unknown;
}

/**
 * Carries values as JSON, a line each, and a long one in pieces: Chromium takes several times as long
 * for one long text.
 *
 * The function is also sent into pages as source text, so it refers to nothing outside itself.
 */
export function createPieces(): Pieces {
  const LENGTH = 2 ** 16;
  let begun = "";
  return {
    cut(value) {
      const line = `${JSON.stringify(value)}\n`;
      const pieces = [];
      for (let at = 0; at < line.length; at += LENGTH) pieces.push(line.slice(at, at + LENGTH));
      return pieces;
    },
    join(piece) {
      begun += piece;
      if (!piece.endsWith("\n")) return undefined;
      const line = begun;
      begun = "";
      return JSON.parse(line);
    },
  };
}
