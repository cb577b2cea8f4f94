import { isWebAddress } from "../../shared/web-address.ts";
import { api } from "./api.ts";
import { useUndoToastStore } from "./undo-toast-store.ts";

const NO_BROWSER =
  "No browser opened the link. Choose a default browser in your system's settings.";
const DOUBLE_CLICK_MS = 500;

let last = { address: "", at: 0 };

/** Opens a web address in the system's browser, once for a double click; with any other nothing happens. */
export function openWebAddress(address: string | undefined): void {
  if (!address || !isWebAddress(address)) return;
  const isSecondClick = address === last.address && performance.now() - last.at < DOUBLE_CLICK_MS;
  last = { address, at: performance.now() };
  if (isSecondClick) return;
  void api.openExternal(address).catch(() => useUndoToastStore.getState().show(NO_BROWSER));
}
