import type { Session } from "electron";
import { HOSTED_SERVICES } from "../launch/hosted-services.ts";
import { originOf } from "./origin.ts";

const BOT_CHALLENGE = "https://challenges.cloudflare.com";
const BOT_PROTECTION = "https://*.protect.clerk.com";
const TELEMETRY = ["https://clerk-telemetry.com", "https://*.clerk-telemetry.com"];
const ACCOUNT_IMAGES = "https://img.clerk.com";
const FONT_STYLES = "https://fonts.googleapis.com";
const FONT_FILES = "https://fonts.gstatic.com";
const LOOPBACK = ["http://127.0.0.1:*", "ws://127.0.0.1:*"];

export interface PolicyOptions {
  readonly development: boolean;
  readonly devServerUrl?: string | undefined;
  readonly controlPlaneOrigin?: string | undefined;
}

/** The policy of every page; `accountHost` is the account service's host, "" when unknown. */
export function buildCsp(accountHost: string, options: PolicyOptions): string {
  const accountService = accountHost ? [`https://${accountHost}`] : [];
  const devServer =
    options.development && options.devServerUrl ? new URL(options.devServerUrl) : null;
  const directives: [string, string[]][] = [
    ["default-src", ["'self'"]],
    [
      "script-src",
      [
        "'self'",
        ...accountService,
        BOT_CHALLENGE,
        BOT_PROTECTION,
        ...(options.development ? ["'unsafe-inline'", "'unsafe-eval'"] : []),
      ],
    ],
    [
      "connect-src",
      [
        "'self'",
        ...accountService,
        `${BOT_PROTECTION}:*`,
        ...TELEMETRY,
        ...(options.controlPlaneOrigin ? [options.controlPlaneOrigin] : []),
        `https://*.${HOSTED_SERVICES.relayDomain}`,
        `wss://*.${HOSTED_SERVICES.relayDomain}`,
        ...LOOPBACK,
        ...(devServer ? [devServer.origin, `ws://${devServer.host}`] : []),
      ],
    ],
    ["img-src", ["'self'", "https:", "http:", "data:", "blob:", ACCOUNT_IMAGES]],
    ["media-src", ["'self'", "blob:", "data:"]],
    ["style-src", ["'self'", "'unsafe-inline'", FONT_STYLES]],
    ["font-src", ["'self'", "data:", FONT_FILES]],
    ["worker-src", ["'self'", "blob:"]],
    ["frame-src", ["'self'", BOT_CHALLENGE, BOT_PROTECTION]],
    ["form-action", ["'self'"]],
  ];
  return directives.map(([name, sources]) => [name, ...sources].join(" ")).join("; ");
}

/** Puts exactly one policy on every page document of the application's own origin. */
export function installCspHeader(
  session: Pick<Session, "webRequest">,
  policy: string,
  origin: string,
): void {
  session.webRequest.onHeadersReceived(({ url, resourceType, responseHeaders = {} }, answer) => {
    if (resourceType !== "mainFrame" || originOf(url) !== origin) return answer({});
    const others = Object.entries(responseHeaders).filter(
      ([name]) => name.toLowerCase() !== "content-security-policy",
    );
    answer({
      responseHeaders: { ...Object.fromEntries(others), "Content-Security-Policy": [policy] },
    });
  });
}
