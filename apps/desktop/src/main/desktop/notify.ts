import { Notification } from "electron";

/** One that nothing refers to is collected, and its click with it. */
const shown = new Set<Notification>();

/** Tells the user something outside of the window, where the system can. */
export function notify(title: string, body: string, onClick?: () => void): void {
  if (!Notification.isSupported()) return;
  const notification = new Notification({ title, body });
  shown.add(notification);
  const forget = () => shown.delete(notification);
  notification.on("close", forget).on("failed", forget).on("click", forget);
  if (onClick) notification.on("click", onClick);
  notification.show();
}
