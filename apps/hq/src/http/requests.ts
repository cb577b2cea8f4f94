import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { isShallow, MOST_LEVELS } from "@orvanta/desktop/shared/json.ts";
import { parseJson } from "@orvanta/desktop/shared/records.ts";

/** What was asked for. Anyone can ask for "//", which is no address; it counts as the root. */
export const addressOf = ({ url = "/" }: IncomingMessage): URL =>
  URL.parse(url, "http://hq") ?? new URL("http://hq/");

const digest = (text: string) => createHash("sha256").update(text).digest();

/** Compares in a time that tells nothing about the secret. */
export const sameSecret = (given: string, secret: string): boolean =>
  timingSafeEqual(digest(given), digest(secret));

/** What a client sent, or undefined: a deeper value could be read, but never written again. */
export function readJson(text: string): unknown {
  const value = parseJson(text);
  return isShallow(value, MOST_LEVELS) ? value : undefined;
}
