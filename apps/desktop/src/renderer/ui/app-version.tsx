import type { BuildInfo } from "../../shared/app.ts";
import { useRead } from "../asking/use-read.ts";
import { api } from "../lib/api.ts";

/** Which orvanta this is; an empty line until it is known. */
export function AppVersion({ size = "xs" }: { size?: "xs" | "sm" }) {
  const build = useRead(api.getBuildInfo).value;
  return (
    <p className={`min-h-lh text-ink-faint ${size === "xs" ? "text-micro" : "text-small"}`}>
      {build && buildLabel(build)}
    </p>
  );
}

export const buildLabel = ({ version, channel }: BuildInfo): string =>
  channel === "production" ? `orvanta ${version}` : `orvanta ${version} · ${channel}`;
