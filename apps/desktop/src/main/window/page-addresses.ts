import { isAbsolute, relative, sep } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { RENDERER_CHANNEL } from "../launch/build-identity.ts";
import { originOf } from "./origin.ts";

export interface PageAddresses {
  /** The main window's page. */
  readonly main: string;
  readonly companion: string;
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
  const pagesAt = (main: string) => ({ main, companion: new URL("companion.html", main).href });
  if (run.packaged) return { ...pagesAt(RENDERER_CHANNEL.redirectUrl), isOwn: ownOrigin };

  if (run.devServerUrl) {
    const devOrigin = originOf(run.devServerUrl);
    return {
      ...pagesAt(run.devServerUrl),
      isOwn: (url) => ownOrigin(url) || originOf(url) === devOrigin,
    };
  }
  const folder = pathToFileURL(run.pageFolder + sep).href;
  return {
    ...pagesAt(`${folder}index.html`),
    isOwn: (url) => ownOrigin(url) || isFileIn(run.pageFolder, url),
  };
}

/** By its path: of the same file Chromium may write another address, such as "C:" for "c:". */
function isFileIn(folder: string, url: string): boolean {
  if (URL.parse(url)?.protocol !== "file:") return false;
  try {
    const path = relative(folder, fileURLToPath(url));
    return !path.startsWith("..") && !isAbsolute(path);
  } catch {
    return false;
  }
}
