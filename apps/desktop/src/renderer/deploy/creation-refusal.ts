/*
 * Words a failed creation for the user, with one fixed sentence for taken names.
 */
import { ipcErrorMessage } from "../lib/ipc-error.ts";

export function creationRefusalMessage(failure: unknown): string {
  const text = ipcErrorMessage(failure);
  return /already (registered|exists)/i.test(text)
    ? "This agent name is in use. Enter another name."
    : text;
}
