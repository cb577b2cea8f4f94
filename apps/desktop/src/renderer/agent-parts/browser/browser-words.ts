import type { BrowserStatus } from "../../../shared/hq.ts";

const MAX_DETAIL = 200;

export function browserSourceLabel(
  source: BrowserStatus["source"],
  managedBuildId: string | null,
): string {
  switch (source) {
    case "chrome":
      return "Google Chrome";
    case "edge":
      return "Microsoft Edge";
    case "managed":
      return managedBuildId ? `Managed browser ${managedBuildId}` : "Managed browser";
    case "config":
      return "Custom (BROWSER_EXECUTABLE_PATH)";
    // A newer HQ may find further ones, and its agents use them.
    default:
      return source || "None found";
  }
}

/** For a browser that was found and did not pass the HQ's start check. */
export function browserNotStartingCopy(status: BrowserStatus): string {
  const name = browserSourceLabel(status.unverifiedSource, status.managedBuildId);
  const found = `We found ${name} at ${status.unverifiedPath}`;
  if (status.unverifiedReason !== "failed") return `${found}, but it didn't start in time.`;
  const detail = status.unverifiedDetail?.trim();
  if (!detail) return `${found}, but it stopped with an error.`;
  const shown = detail.length > MAX_DETAIL ? `${detail.slice(0, MAX_DETAIL - 1)}…` : detail;
  return `${found}, but it stopped with an error: ${shown}`;
}

export const browserNotStartingNextStep = ({ unverifiedReason }: BrowserStatus): string =>
  unverifiedReason === "failed"
    ? "Check that the browser opens on its own, then use Check again above, or download a managed browser instead."
    : "Use Check again above once it has settled, or download a managed browser instead.";
