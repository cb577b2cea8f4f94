import { Notification } from "electron";

/** A notice that nothing refers to is collected, and its click with it. */
const shown = new Set<Notification>();

/** Tells the user something outside of the window, where the system can. */
export function notify(title: string, body: string, onClick?: () => void): void {
  if (!Notification.isSupported()) return;
  const notification = new Notification({ title, body });
  shown.add(notification);
  const forget = () => shown.delete(notification);
  notification.on("failed", forget).on("click", forget);
  // After its time Windows only puts it aside, where it can still be clicked.
  notification.on("close", ({ reason }) => {
    if (reason !== "timedOut") forget();
  });
  if (onClick) notification.on("click", onClick);
  notification.show();
}
