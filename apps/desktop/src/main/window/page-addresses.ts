import { sep } from "node:path";
import { pathToFileURL } from "node:url";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { originOf } from "./origin.ts";

export interface PageAddresses {
  /** The main window's page. */
  readonly main: string;
  /** Whether an address is one of the application's own pages; all others open in the browser. */
  isOwn(url: string): boolean;
}

/** A package serves its pages from the private scheme, other runs from the dev server or as files. */
export function createPageAddresses(run: {
  packaged: boolean;
  pageFolder: string;
  devServerUrl: string | undefined;
}): PageAddresses {
  const ownOrigin = (url: string) => originOf(url) === RENDERER_CHANNEL.origin;
  if (run.packaged) return { main: RENDERER_CHANNEL.redirectUrl, isOwn: ownOrigin };

  if (run.devServerUrl) {
    const devOrigin = originOf(run.devServerUrl);
    return {
      main: run.devServerUrl,
      isOwn: (url) => ownOrigin(url) || originOf(url) === devOrigin,
    };
  }
  const folder = pathToFileURL(run.pageFolder + sep).href;
  return {
    main: `${folder}index.html`,
    isOwn: (url) => ownOrigin(url) || url.startsWith(folder),
  };
}
