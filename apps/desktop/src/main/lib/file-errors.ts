import { lstat } from "node:fs/promises";
import { isRecord } from "../../shared/records.ts";

/** What the system calls a failure, such as "ENOENT". */
export const errorCode = (error: unknown): string | undefined =>
  isRecord(error) && typeof error.code === "string" ? error.code : undefined;

/** Null where the file isn't there; every other failure stays one. */
export const unlessMissing = <T>(work: Promise<T>): Promise<T | null> =>
  work.catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  });

/** Whether the name is taken, be it by a link that leads nowhere. Fails when nobody can tell. */
export const exists = async (path: string): Promise<boolean> =>
  (await unlessMissing(lstat(path))) !== null;
