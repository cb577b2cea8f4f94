import { type Desktop, openDesktop } from "./x11/desktop.ts";

let desktop: Promise<Desktop> | undefined;
let isManaged = false;

/** Whether people look at this screen, as far as is known once the application is ready. */
export const isOnDesktop = () => isManaged;

/** The screen on which Chromium shows its windows. */
export async function findDesktop(): Promise<Desktop> {
  const { DISPLAY } = process.env;
  if (!DISPLAY) throw new Error("Chromium needs a display; the variable DISPLAY names none");
  desktop ??= openDesktop(DISPLAY).then((found) => {
    isManaged = found.managed;
    // Left behind without a window, it would answer every later start in the place of a new one.
    found.ended.then(() => process.kill(process.pid, "SIGTERM"));
    return found;
  });
  return desktop;
}
