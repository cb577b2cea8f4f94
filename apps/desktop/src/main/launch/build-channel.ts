import type { BuildChannel } from "../../shared/app.ts";
import type { RendererChannel } from "../../shared/renderer-channel.ts";

/** `bundleName` is the name of a packaged macOS bundle, in which a staging build says what it is. */
export function buildChannelOf(run: {
  packaged: boolean;
  compiledChannel: RendererChannel["channel"];
  bundleName?: string | null;
}): BuildChannel {
  if (!run.packaged) return "dev";
  if (run.compiledChannel === "qa") return "qa";
  return /\bstaging\b/i.test(run.bundleName ?? "") ? "staging" : "production";
}
