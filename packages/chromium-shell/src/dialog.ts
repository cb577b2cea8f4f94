import { statSync } from "node:fs";
import { homedir } from "node:os";
import { resolve } from "node:path";
import type { Dialog, MessageBoxOptions, OpenDialogOptions, OpenDialogReturnValue } from "electron";
import { app } from "./app.ts";
import { askBox } from "./boxes.ts";

type Arguments<Options> = [window: unknown, options: Options] | [options: Options];

export const dialog = {
  async showMessageBox(...args: Arguments<MessageBoxOptions>) {
    const options = args.at(-1) as MessageBoxOptions;
    const { buttons = [], title = app.name, message, detail = "", signal } = options;
    const labels = buttons.length > 0 ? buttons : ["OK"];
    const content = {
      title,
      message,
      detail,
      buttons: labels,
      defaultButton: options.defaultId ?? 0,
      cancelButton: options.cancelId ?? findCancelButton(labels),
    };
    const { button } = await askBox(content, signal);
    return { response: button, checkboxChecked: false };
  },

  /** Before the application is ready there is no window to show: the text goes to the terminal. */
  showErrorBox(title, text) {
    console.error(`${title}\n${text}`);
    if (!app.isReady()) return;
    const content = { title, message: title, detail: text, buttons: ["OK"] };
    askBox({ ...content, defaultButton: 0, cancelButton: 0 }).catch(() => {});
  },

  /** Asks for a folder until it gets one that exists. */
  async showOpenDialog(...args: Arguments<OpenDialogOptions>): Promise<OpenDialogReturnValue> {
    const options = args.at(-1) as OpenDialogOptions;
    let detail = "";
    let path = options.defaultPath ?? homedir();
    for (;;) {
      const { button, text } = await askBox({
        title: options.title ?? app.name,
        message: options.message ?? "Choose a folder",
        detail,
        buttons: ["Cancel", options.buttonLabel ?? "Open"],
        defaultButton: 1,
        cancelButton: 0,
        field: path,
      });
      if (button !== 1) return { canceled: true, filePaths: [] };
      path = resolve(text.replace(/^~(?=\/|$)/, homedir()));
      if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) {
        return { canceled: false, filePaths: [path] };
      }
      detail = "There is no such folder.";
    }
  },
} satisfies Partial<Dialog>;

function findCancelButton(labels: string[]) {
  const index = labels.findIndex((label) => /^(cancel|no)$/i.test(label));
  return Math.max(index, 0);
}
