import type { Plugin } from "vite";
import { accountHostOf, readControlPlaneConfig } from "./src/main/account/control-plane-config.ts";
import { buildCsp } from "./src/main/window/content-security-policy.ts";
import { originOf } from "./src/main/window/origin.ts";

const CHARSET = '<meta charset="utf-8" />';

/**
 * Writes the policy into the pages for runs from the sources, which read them as files: those have no
 * headers. A package adds its own, stricter one as a header, so nothing that it may do is missing here.
 */
export const pagePolicy: Plugin = {
  name: "page-policy",
  transformIndexHtml: {
    order: "pre",
    handler(html, { server }) {
      const { clerkFrontendApi, baseUrl } = readControlPlaneConfig(process.env, { packaged: true });
      const policy = buildCsp(accountHostOf(clerkFrontendApi), {
        development: server !== undefined,
        controlPlaneOrigin: originOf(baseUrl),
      });
      if (!html.includes(CHARSET)) this.error("The page doesn't begin with its character set.");
      return html.replace(
        CHARSET,
        `${CHARSET}\n    <meta http-equiv="Content-Security-Policy" content="${policy}" />`,
      );
    },
  },
};
