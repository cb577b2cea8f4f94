import { join } from "node:path";
import { app } from "electron";
import { readBundleHome, readBundleName } from "../hq-lifecycle/data-home/bundle-values.ts";

/** Only a packaged application on macOS has a bundle that says more about it. */
const fromBundle = (read: (infoPlist: string) => string | null) => (): string | null =>
  app.isPackaged && process.platform === "darwin"
    ? read(join(process.resourcesPath, "../Info.plist"))
    : null;

export const bundleHome = fromBundle(readBundleHome);
export const bundleName = fromBundle(readBundleName);
