import { crc32, deflateSync } from "node:zlib";

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** Red, green, blue and opacity, each from 0 to 255. */
export type Colour = readonly [number, number, number, number];

/** Draws one square of `scale` by `scale` for each character; unknown ones stay see-through. */
export function drawPng(
  rows: readonly string[],
  palette: Readonly<Record<string, Colour>>,
  scale: number,
): Buffer {
  const lines = rows.flatMap((row) => {
    const pixels = [...row].flatMap((pixel) =>
      Array(scale)
        .fill(palette[pixel] ?? [0, 0, 0, 0])
        .flat(),
    );
    return Array(scale).fill([0, ...pixels]);
  });
  const header = Buffer.alloc(13);
  header.writeUInt32BE((rows[0]?.length ?? 0) * scale, 0);
  header.writeUInt32BE(lines.length, 4);
  header.set([8, 6], 8); // 8 bits a channel, colour with opacity
  return Buffer.concat([
    SIGNATURE,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(Buffer.from(lines.flat()))),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(body.length + 8);
  frame.writeUInt32BE(data.length, 0);
  frame.set(body, 4);
  frame.writeUInt32BE(crc32(body), body.length + 4);
  return frame;
}
