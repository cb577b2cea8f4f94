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
  const opened = Promise.withResolvers<void>();
  app.on("second-instance", () => void opened.promise.then(focus));
  return opened.resolve;
}
