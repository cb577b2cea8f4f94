import type { WebContents } from "electron";
import { isWebAddress } from "../../shared/web-address.ts";

/** Keeps a page on the application's own origins; web links open in the system's browser. */
export function installNavigationGuards(
  page: WebContents,
  isOwnPage: (url: string) => boolean,
  openInBrowser: (url: string) => void,
): void {
  const openOutside = (url: string) => {
    if (isWebAddress(url)) openInBrowser(url);
  };
  page.on("will-navigate", (event) => {
    if (isOwnPage(event.url)) return;
    event.preventDefault();
    openOutside(event.url);
  });
  page.on("will-redirect", (event) => {
    if (event.isMainFrame && !isOwnPage(event.url)) event.preventDefault();
  });
  page.setWindowOpenHandler(({ url }) => {
    openOutside(url);
    return { action: "deny" };
  });
}
