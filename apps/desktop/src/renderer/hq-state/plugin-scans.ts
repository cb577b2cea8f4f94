import type { PluginRecord } from "../../shared/integrations.ts";
import { draftKey, keepDraft, readDraft } from "./drafts.ts";

const WARNED_OF = ["suspicious", "dangerous", "unknown"];

const warningOf = (plugin: string) => draftKey("hq", `scan of ${plugin}`);

/** Only the answer to an install tells it, and whether to trust the plugin may be asked days later. */
export function keepScan({
  name,
  scanVerdict = "",
  scanReasons = [],
}: PluginRecord): string | null {
  const warning = WARNED_OF.includes(scanVerdict)
    ? [`Warning: scan verdict is "${scanVerdict}".`, ...scanReasons].join(" ")
    : null;
  keepDraft(warningOf(name), warning ?? undefined);
  return warning;
}

/** Empty where there was nothing to warn of. */
export const scanWarning = (plugin: string): string => readDraft(warningOf(plugin), "");
