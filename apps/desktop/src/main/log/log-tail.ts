import { open } from "node:fs/promises";

const CHUNK = 64 * 1024;
const LINE_FEED = 0x0a;

/**
 * The last pieces of a text file between line feeds. It reads backwards from the end, since logs are
 * never trimmed.
 */
export async function readLogTail(path: string, pieces: number): Promise<string> {
  const file = await open(path, "r");
  try {
    const chunks: Buffer[] = [];
    let missing = Math.max(1, pieces);
    let end = (await file.stat()).size;
    while (end > 0 && missing > 0) {
      const start = Math.max(0, end - CHUNK);
      const { buffer, bytesRead } = await file.read(
        Buffer.alloc(end - start),
        0,
        end - start,
        start,
      );
      const chunk = buffer.subarray(0, bytesRead);
      let cut = chunk.length;
      while (cut > 0 && missing > 0) {
        cut = chunk.lastIndexOf(LINE_FEED, cut - 1);
        if (cut === -1) break;
        missing -= 1;
      }
      chunks.unshift(missing > 0 ? chunk : chunk.subarray(cut + 1));
      end = start;
    }
    return Buffer.concat(chunks).toString("utf8");
  } finally {
    await file.close();
  }
}
