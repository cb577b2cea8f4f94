import { join } from "node:path";
import { app } from "electron";
import type { BuildChannel } from "../../shared/app.ts";
import { readBundleHome, readBundleName } from "../hq-lifecycle/data-home/bundle-values.ts";
import { buildChannelOf } from "../launch/build-channel.ts";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";

/** Only a packaged application on macOS has a bundle that says more about it. */
const fromBundle = (read: (infoPlist: string) => string | null) => (): string | null =>
  app.isPackaged && process.platform === "darwin"
    ? read(join(process.resourcesPath, "../Info.plist"))
    : null;

export const bundleHome = fromBundle(readBundleHome);
const bundleName = fromBundle(readBundleName);

export const buildChannel = (): BuildChannel =>
  buildChannelOf({
    packaged: app.isPackaged,
    compiledChannel: RENDERER_CHANNEL.channel,
    bundleName: bundleName(),
  });
