interface PixelArtProps {
  /** One text a row, one character a pixel; a blank or "." is see-through. */
  rows: readonly string[];
  palette: Readonly<Record<string, string>>;
  /** How many page pixels a pixel of the drawing takes. */
  scale?: number;
  className?: string;
}

/** Draws a small picture pixel by pixel, one path for each colour. */
export function PixelArt({ rows, palette, scale = 2, className }: PixelArtProps) {
  const width = Math.max(...rows.map((row) => row.length));
  return (
    <svg
      aria-hidden
      width={width * scale}
      height={rows.length * scale}
      viewBox={`0 0 ${width} ${rows.length}`}
      shapeRendering="crispEdges"
      className={className}
    >
      {Object.entries(palette).map(([pixel, colour]) => (
        <path key={pixel} fill={colour} d={outline(rows, pixel)} />
      ))}
    </svg>
  );
}

/** One box for each run of equal pixels in a row. */
function outline(rows: readonly string[], pixel: string): string {
  const runs = new RegExp(`${pixel}+`, "g");
  const boxes = rows.flatMap((row, y) =>
    Array.from(row.matchAll(runs), ({ index, 0: { length } }) => {
      return `M${index} ${y}h${length}v1h-${length}z`;
    }),
  );
  return boxes.join("");
}
