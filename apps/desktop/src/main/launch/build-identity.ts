/** Which build this is. The build puts its own values in place of the three variables. */
import { type RendererChannel, resolveRendererChannel } from "../../shared/renderer-channel.ts";

export type DesktopEnvironment = "production" | "staging";

export const DESKTOP_ENVIRONMENT = resolveDesktopEnvironment(process.env.ORVANTA_DESKTOP_ENV);
export const RENDERER_CHANNEL = resolveRendererChannel(
  process.env.ORVANTA_DESKTOP_CHANNEL,
  process.env.ORVANTA_RENDERER_SCHEME,
);

function resolveDesktopEnvironment(value = "production"): DesktopEnvironment {
  if (value === "production" || value === "staging") return value;
  throw new Error("Unknown ORVANTA_DESKTOP_ENV; use production or staging.");
}

/** A package whose manifest names another callback than its code would lose every sign-in. */
export function validatePackagedRendererChannel(
  manifest: {
    readonly name?: string;
    readonly orvantaDesktopChannel?: string;
    readonly orvantaRendererScheme?: string;
  },
  expected: RendererChannel = RENDERER_CHANNEL,
): void {
  const packaged = resolveRendererChannel(
    manifest.orvantaDesktopChannel,
    manifest.orvantaRendererScheme,
  );
  if (packaged.channel !== expected.channel || packaged.scheme !== expected.scheme) {
    throw new Error("Desktop package metadata does not match the compiled callback channel.");
  }
  if (expected.channel === "qa" && manifest.name !== expected.scheme) {
    throw new Error("QA desktop package name must match its isolated callback scheme.");
  }
}
