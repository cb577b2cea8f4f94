import { createContext, use, useState } from "react";
import type { ReadOut } from "../markdown/read-out.ts";
import type { ReplyBlock } from "./reply-blocks.ts";

/** The blocks that stood in the reply as the user came to it; null where nothing of it is news. */
export const SeenBlocks = createContext<ReadonlySet<string> | null>(null);

const NONE: ReadonlySet<string> = new Set();

/** What was said once isn't said again, however often its chat is opened. */
export function useSeenBlocks(
  blocks: readonly ReplyBlock[],
  news: ReadOut | undefined,
): ReadonlySet<string> | null {
  const [seen] = useState(() =>
    news === "rest" ? new Set(blocks.map(({ key }) => key)) : news ? NONE : null,
  );
  return seen;
}

/** What of a block is news. */
export function useNewsOf({ key }: ReplyBlock): ReadOut | undefined {
  const seen = use(SeenBlocks);
  return seen ? (seen.has(key) ? "rest" : "all") : undefined;
}
