import { readFileSync } from "node:fs";

/**
 * For records of a few lines that are read before every request. Handing the work to another thread
 * and back, four times a file, takes ten times as long as the reading itself.
 */
export const readSmallFile = async (path: string): Promise<string> => readFileSync(path, "utf8");
