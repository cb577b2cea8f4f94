import { join, sep } from "node:path";
import { pathToFileURL } from "node:url";

/** Where our code lives while it runs, each with its place in the repository. */
export type LocationRoots = readonly (readonly [prefix: string, replacement: string])[];

/** `appPath` is laid out like the repository, in a package too. */
export function desktopLocationRoots(places: {
  readonly appPath: string;
  readonly rendererOrigin: string;
  readonly devServerUrl?: string | undefined;
}): LocationRoots {
  const apps = join(places.appPath, "apps") + sep;
  const asRoot = (address: string) => address.replace(/\/*$/, "/");
  const { devServerUrl } = places;
  return [
    [pathToFileURL(apps).href, "apps/"],
    [apps, "apps/"],
    [asRoot(places.rendererOrigin), "apps/desktop/out/renderer/"],
    ...(devServerUrl ? [[asRoot(devServerUrl), "apps/desktop/src/renderer/"] as const] : []),
  ];
}

export const toRepoLayout = (text: string, roots: LocationRoots): string =>
  roots.reduce((result, [prefix, replacement]) => result.replaceAll(prefix, replacement), text);
