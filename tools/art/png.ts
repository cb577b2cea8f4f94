import { crc32, deflateSync } from "node:zlib";

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** The opacity of each pixel of a black picture, row by row, from 0 to 255. */
export type Mask = readonly (readonly number[])[];

/** Each pixel becomes a square of `scale` by `scale`. */
export function encodePng(mask: Mask, scale: number): Buffer {
  const width = (mask[0]?.length ?? 0) * scale;
  const rows = mask.flatMap((row) => {
    const pixels = row.flatMap((alpha) => Array(scale).fill([0, 0, 0, alpha]).flat());
    return Array(scale).fill([0, ...pixels]);
  });
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(rows.length, 4);
  header.set([8, 6], 8); // 8 bits a channel, colour with opacity
  return Buffer.concat([
    SIGNATURE,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(Buffer.from(rows.flat()))),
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
