import { homedir } from "node:os";
import type { Dialog, MessageBoxOptions, OpenDialogOptions } from "electron";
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

  async showOpenDialog(...args: Arguments<OpenDialogOptions>) {
    const options = args.at(-1) as OpenDialogOptions;
    const { button, text } = await askBox({
      title: options.title ?? app.name,
      message: options.message ?? "Choose a folder",
      detail: "",
      buttons: ["Cancel", options.buttonLabel ?? "Open"],
      defaultButton: 1,
      cancelButton: 0,
      field: options.defaultPath ?? homedir(),
    });
    const canceled = button !== 1 || text === "";
    return { canceled, filePaths: canceled ? [] : [text] };
  },
} satisfies Partial<Dialog>;

function findCancelButton(labels: string[]) {
  const index = labels.findIndex((label) => /^(cancel|no)$/i.test(label));
  return Math.max(index, 0);
}
