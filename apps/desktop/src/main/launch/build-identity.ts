/** Which build this is. The build puts its own values in place of the three variables. */

export type DesktopEnvironment = "production" | "staging";

export interface RendererChannel {
  readonly channel: "production" | "qa";
  readonly scheme: string;
  readonly host: "renderer";
  /** The origin of every page. */
  readonly origin: string;
  /** Where the account's sign-in returns to the application. */
  readonly redirectUrl: string;
}

const PRODUCTION_SCHEME = "orvanta";
const QA_SCHEME = /^orvanta-qa-[a-z0-9]+(-[a-z0-9]+)*$/;

export const DESKTOP_ENVIRONMENT = resolveDesktopEnvironment(process.env.ORVANTA_DESKTOP_ENV);
export const RENDERER_CHANNEL = resolveRendererChannel(
  process.env.ORVANTA_DESKTOP_CHANNEL,
  process.env.ORVANTA_RENDERER_SCHEME,
);

export function resolveDesktopEnvironment(value = "production"): DesktopEnvironment {
  if (value === "production" || value === "staging") return value;
  throw new Error("Unknown ORVANTA_DESKTOP_ENV; use production or staging.");
}

export function resolveRendererChannel(
  channel = "production",
  scheme = channel === "production" ? PRODUCTION_SCHEME : "",
): RendererChannel {
  if (channel !== "production" && channel !== "qa") {
    throw new Error("Unknown desktop build channel; use production or qa.");
  }
  if (channel === "production" && scheme !== PRODUCTION_SCHEME) {
    throw new Error("The production desktop callback scheme must remain orvanta.");
  }
  if (channel === "qa" && !QA_SCHEME.test(scheme)) {
    throw new Error("A QA desktop build requires an explicit orvanta-qa-* callback scheme.");
  }
  const origin = `${scheme}://renderer`;
  return { channel, scheme, host: "renderer", origin, redirectUrl: `${origin}/` };
}

export interface PackageManifest {
  readonly name?: string;
  readonly orvantaDesktopChannel?: string;
  readonly orvantaRendererScheme?: string;
}

/** A package whose manifest names another callback than its code would lose every sign-in. */
export function validatePackagedRendererChannel(
  manifest: PackageManifest,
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
