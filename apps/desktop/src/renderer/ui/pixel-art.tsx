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

function outline(rows: readonly string[], pixel: string): string {
  return rows
    .flatMap((row, y) => [...row].map((found, x) => (found === pixel ? `M${x} ${y}h1v1h-1z` : "")))
    .join("");
}
