import { join } from "node:path";
import { app, net, protocol, session } from "electron";
import { accountHostOf, readControlPlaneConfig } from "../account/control-plane-config.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { buildCsp, installCspHeader } from "../window/content-security-policy.ts";
import { originOf } from "../window/origin.ts";
import { registerRendererProtocol } from "../window/page-scheme.ts";

/** A package ignores the development server, whatever its environment says. */
export const devServerUrl = (): string | undefined =>
  app.isPackaged ? undefined : process.env.ELECTRON_RENDERER_URL;

export const pageFolder = (scriptFolder: string): string => join(scriptFolder, "../renderer");

/** Puts the pages under their policy; a package also serves them, from its private scheme. */
export function servePages(scriptFolder: string): void {
  const policy = pagePolicy();
  if (app.isPackaged) {
    registerRendererProtocol({
      protocol,
      fetchFile: (url) => net.fetch(url),
      channel: RENDERER_CHANNEL,
      pageFolder: pageFolder(scriptFolder),
      policy,
    });
  }
  installCspHeader(session.defaultSession, policy, RENDERER_CHANNEL.origin);
}

function pagePolicy(): string {
  const config = readControlPlaneConfig(process.env, { packaged: app.isPackaged });
  const controlPlaneOrigin = config.baseUrl ? originOf(config.baseUrl) : undefined;
  if (config.baseUrl && !controlPlaneOrigin) {
    console.error("[km] invalid control plane URL; leaving it out of the CSP");
  }
  return buildCsp(accountHostOf(config.clerkFrontendApi), {
    development: !app.isPackaged,
    devServerUrl: devServerUrl(),
    controlPlaneOrigin,
  });
}
