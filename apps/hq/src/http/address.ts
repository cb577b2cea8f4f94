import type { IncomingMessage } from "node:http";

/** What was asked for. Anyone can ask for "//", which is no address; it counts as the root. */
export const addressOf = ({ url = "/" }: IncomingMessage): URL =>
  URL.parse(url, "http://hq") ?? new URL("http://hq/");
