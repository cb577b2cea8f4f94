/** The pages' own origin, and where the account's sign-in returns to the application. */
export interface RendererChannel {
  readonly channel: "production" | "qa";
  readonly scheme: string;
  readonly host: "renderer";
  readonly origin: string;
  readonly redirectUrl: string;
}

const PRODUCTION_SCHEME = "orvanta";
const QA_SCHEME = /^orvanta-qa-[a-z0-9]+(-[a-z0-9]+)*$/;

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
