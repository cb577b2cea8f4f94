import { access, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

/** Steps that an HQ folder goes through once. */
export type Marker =
  "hq-bearer-rotated" | "hq-chat-token-rotated" | "hq-chat-token-switched" | "hq-chat-token-notice";

export const hasMarker = (dir: string, marker: Marker): Promise<boolean> =>
  access(join(dir, marker)).then(
    () => true,
    () => false,
  );

export const writeMarker = (dir: string, marker: Marker): Promise<void> =>
  writeFile(join(dir, marker), `${new Date().toISOString()}\n`, { mode: 0o600 });

export const removeMarker = (dir: string, marker: Marker): Promise<void> =>
  rm(join(dir, marker), { force: true });
