import { EventEmitter } from "node:events";
import type {
  Notification as ElectronNotification,
  NotificationConstructorOptions,
} from "electron";
import { app } from "./app.ts";
import { runDesktopProgram } from "./desktop-programs.ts";

/** Every notification shown, newest last. */
export const notifications: Notification[] = [];

export class Notification
  extends EventEmitter
  implements Pick<ElectronNotification, "body" | "show" | "title">
{
  readonly title: string;
  readonly body: string;

  static isSupported = () => true;

  constructor({ title = "", body = "" }: NotificationConstructorOptions = {}) {
    super();
    this.title = title;
    this.body = body;
  }

  show() {
    notifications.push(this);
    runDesktopProgram("notify-send", `--app-name=${app.name}`, "--", this.title, this.body);
  }
}
