import type { PluginInstallAnswer } from "../../shared/integrations.ts";
import { draftKey, keepDraft, readDraft } from "../drafts/drafts.ts";

const WARNED_OF = ["suspicious", "dangerous", "unknown"];

const warningOf = (plugin: string) => draftKey("hq", `scan of ${plugin}`);

/** Only the answer to an install tells what the scan has found, and trust may be asked for days later. */
export function keepScan(answer: PluginInstallAnswer): PluginInstallAnswer {
  const {
    name,
    scanVerdict = "",
    scanReasons = [],
  } = "installed" in answer ? answer.installed : answer;
  const isWarned = WARNED_OF.includes(scanVerdict);
  const warning = [`Warning: scan verdict is "${scanVerdict}".`, ...scanReasons].join(" ");
  keepDraft(warningOf(name), isWarned ? warning : undefined);
  return answer;
}

export const scanWarning = (plugin: string): string | null =>
  readDraft(warningOf(plugin), "") || null;
