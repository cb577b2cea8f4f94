import type { BrowserInstall, BrowserStatus } from "@orvanta/desktop/shared/hq.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";

/** What this HQ pretends to find on the computer. It looks for no real browser and fetches none. */
export interface Found {
  readonly managedBuildId: string | null;
  /** A browser of the user's that stops with an error. */
  readonly brokenChrome: boolean;
  readonly nextDownloadFails: boolean;
}

export const NOTHING_FOUND: Found = {
  managedBuildId: null,
  brokenChrome: false,
  nextDownloadFails: false,
};

const BUILD_ID = "1208";
const SIZES = { downloadMb: 170, diskMb: 420 };
const IDLE: BrowserInstall = { state: "idle", done: 0, total: 0 };
const STEP_MB = 10;
const STEP_MS = 250;
const VERIFY_MS = 1500;

export function createInstaller({ database, options, trials }: HqCore) {
  const records = openRecords<Found>(database, "managed-browser");
  const found = () => records.get("found") ?? NOTHING_FOUND;
  let install = IDLE;
  let timer: NodeJS.Timeout | undefined;

  const after = (ms: number, step: () => void) => {
    timer = setTimeout(step, ms / (trials.current().speed ?? 1));
  };

  const download = (done: number) => {
    const total = SIZES.downloadMb;
    if (found().nextDownloadFails && done > total / 2) {
      records.put("found", { ...found(), nextDownloadFails: false });
      install = { state: "failed", done, total, error: "The download was interrupted." };
    } else if (done < total) {
      install = { state: "downloading", done, total };
      after(STEP_MS, () => download(done + STEP_MB));
    } else {
      install = { state: "verifying", done, total };
      after(VERIFY_MS, () => {
        records.put("found", { ...found(), managedBuildId: BUILD_ID });
        install = { state: "done", done, total };
      });
    }
  };

  return {
    status(): Omit<BrowserStatus, "liveSessions"> {
      const { managedBuildId, brokenChrome } = found();
      const isBroken = brokenChrome && !managedBuildId;
      return {
        source: managedBuildId ? "managed" : null,
        path: managedBuildId && `${options.dataDir}/browsers/${managedBuildId}`,
        managedBuildId,
        unverifiedSource: isBroken ? "chrome" : null,
        unverifiedPath: isBroken ? "/opt/google/chrome/chrome" : null,
        unverifiedReason: isBroken ? "failed" : null,
        unverifiedDetail: isBroken ? "A shared library is missing." : null,
        install,
        sizes: SIZES,
      };
    },
    begin(): BrowserInstall {
      if (install.state !== "downloading" && install.state !== "verifying") download(0);
      return install;
    },
    /** Ends an install that is under way, too. */
    pretend(next: Found) {
      clearTimeout(timer);
      install = IDLE;
      records.put("found", next);
    },
    close: () => clearTimeout(timer),
  };
}
