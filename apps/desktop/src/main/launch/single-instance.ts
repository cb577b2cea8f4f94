import type { App } from "electron";

/**
 * Makes this the only running application. The answer is to be called once the first window exists:
 * a second start brings it to the front, and one that came earlier does so then. Answers nothing in
 * a second instance, which is quitting.
 */
export function claimSingleInstance(app: App, focus: () => void): (() => void) | undefined {
  if (!app.requestSingleInstanceLock()) {
    app.quit();
    return undefined;
  }
  let opened = false;
  let focusWhenOpened = false;
  app.on("second-instance", () => {
    if (opened) focus();
    else focusWhenOpened = true;
  });
  return () => {
    opened = true;
    if (focusWhenOpened) focus();
  };
}
