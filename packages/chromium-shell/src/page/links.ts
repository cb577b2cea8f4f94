import type { FromPage } from "./messages.ts";

/**
 * Chromium would open a window of its own for some links, and another program for others. These
 * functions hand them to the application instead. They are sent into pages as source text and refer
 * to nothing outside themselves.
 */

/** In the page's world: a script's request for a new window. */
export function replaceWindowOpen(eventName: string) {
  const { document, CustomEvent, URL } = window;
  window.open = (url = "") => {
    const { href } = new URL(url, document.baseURI);
    document.dispatchEvent(new CustomEvent(eventName, { detail: href }));
    return null;
  };
}

/** In the preload script's world: new windows of scripts and links, and links to other programs. */
export function watchLinks(eventName: string, tell: (message: FromPage) => void) {
  document.addEventListener(eventName, (event) => {
    tell({ type: "open", url: (event as CustomEvent<string>).detail });
  });

  const openElsewhere = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented || event.button === 2) return;
    const sameWindow = ["", "_self", "_top", "_parent"].includes(link.target);
    if (sameWindow && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey)
      return;
    event.preventDefault();
    tell({ type: "open", url: link.href });
  };
  addEventListener("click", openElsewhere);
  addEventListener("auxclick", openElsewhere);

  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (!event.cancelable || /^(https?|file|blob|data|about|javascript):/.test(url)) return;
    event.preventDefault();
    tell({ type: "leave", url });
  });
}
