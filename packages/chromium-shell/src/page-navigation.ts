import type { PageTarget } from "./chromium/pages.ts";
import { fromChromiumUrl } from "./private-schemes.ts";

export type NavigationEvent = "did-start-navigation" | "will-navigate" | "will-redirect";

export interface Navigation {
  url: string;
  isMainFrame: boolean;
  isSameDocument: boolean;
}

export interface DocumentRequest {
  url: string;
  frameId: string;
  redirected: boolean;
}

/**
 * Tells the navigations of a page as Electron's events. `emit` answers whether nobody refused; what
 * the application itself loads is told, but not asked about.
 */
export function followNavigation(
  { targetId, session: page }: PageTarget,
  emit: (event: NavigationEvent, navigation: Navigation) => boolean,
) {
  /** The main frame's navigation was begun by the page. */
  let leavesByItself = false;
  /** The main frame has been asked to leave its document, and has neither done so nor failed. */
  let leavesDocument = false;

  const isMainFrame = (frameId: string) => frameId === targetId;
  const tell = (event: NavigationEvent, url: string, frameId: string, isSameDocument = false) =>
    emit(event, { url: fromChromiumUrl(url), isMainFrame: isMainFrame(frameId), isSameDocument });

  page.on("Page.frameRequestedNavigation", ({ frameId }) => {
    if (isMainFrame(frameId)) leavesByItself = leavesDocument = true;
  });
  page.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
    const isSameDocument = /samedocument/i.test(navigationType);
    if (isMainFrame(frameId) && !isSameDocument) leavesDocument = true;
    tell("did-start-navigation", url, frameId, isSameDocument);
  });
  page.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (isMainFrame(frameId)) leavesByItself = leavesDocument = false;
  });
  page.on("Page.frameNavigated", ({ frame }) => {
    if (isMainFrame(frame.id)) leavesDocument = false;
  });

  return {
    leavesDocument: () => leavesDocument,
    allow({ url, frameId, redirected }: DocumentRequest) {
      if (redirected) return tell("will-redirect", url, frameId);
      return !isMainFrame(frameId) || !leavesByItself || tell("will-navigate", url, frameId);
    },
  };
}
