import { openSync } from "node:fs";
import { basename, dirname } from "node:path";

const ROOM = 107;

/** A socket's path has less room than a folder's may take: a longer one goes by the open folder. */
export const socketPath = (path: string) =>
  Buffer.byteLength(path) <= ROOM
    ? path
    : `/proc/self/fd/${openSync(dirname(path), "r")}/${basename(path)}`;
