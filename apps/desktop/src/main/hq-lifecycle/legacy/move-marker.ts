import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { replaceFile } from "../../lib/atomic-file.ts";
import { isHqId } from "../../lib/hq-id.ts";

const MARKER = "MOVED-TO-ORVANTA.txt";

/** Tells the user where the data went, and a later start where the rest of it belongs. */
export const writeMarker = (
  legacyHome: string,
  progress: "is being moved" | "moved",
  target: string,
): Promise<void> =>
  replaceFile(
    join(legacyHome, MARKER),
    `Your Orvanta data ${progress} to ${target} on ${new Date().toISOString()}.\n`,
  );

export async function readMoveMarkerHqId(legacyHome: string): Promise<string | null> {
  const text = await readFile(join(legacyHome, MARKER), "utf8").catch(() => "");
  // Up to the last " on ": the path may hold one itself.
  const hqId = basename(/moved to (.*) on /s.exec(text)?.[1] ?? "").trim();
  return isHqId(hqId) ? hqId : null;
}
