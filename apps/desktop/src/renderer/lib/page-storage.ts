import { parseJson } from "../../shared/records.ts";

/** What the page itself remembers. Storage that can't be read is as good as an empty one. */
export function readStored(key: string): unknown {
  try {
    return parseJson(localStorage.getItem(key));
  } catch {
    return undefined;
  }
}

/** `undefined` forgets it. Where nothing can be written, the next start knows less. */
export function writeStored(key: string, value: unknown): void {
  try {
    if (value === undefined) localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(value));
  } catch {}
}
