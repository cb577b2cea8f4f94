import type { MessageBoxOptions } from "electron";
import type { PhoneApproval } from "../../shared/account.ts";
import { visibleText } from "../../shared/visible-text.ts";

export const ALLOW_BUTTON = 1;

export function phoneApprovalDialog({ label, keyEnding }: PhoneApproval): MessageBoxOptions {
  return {
    type: "warning",
    title: "Add your phone",
    message: `Let ${plainLine(label) || "this phone"} manage this account?`,
    detail: [
      "It can approve new HQs and new sign-ins to your account.",
      `Key ending: ${plainLine(keyEnding)}\nCheck that this ending matches your phone.`,
      "Not the phone in your hand? Click Don’t allow.",
    ].join("\n\n"),
    buttons: ["Don’t allow", "Allow"],
    defaultId: 0,
    cancelId: 0,
    noLink: true,
  };
}

const MAX_LINE_LENGTH = 40;

/**
 * These words come from the phone. With line breaks, or with enough of them, a stranger's phone
 * could put a key ending of its own into the question.
 */
export function plainLine(text: unknown): string {
  if (typeof text !== "string") return "";
  const line = [...visibleText(text.replace(/\s+/g, " ").trim())];
  return line.length > MAX_LINE_LENGTH
    ? `${line.slice(0, MAX_LINE_LENGTH - 1).join("")}…`
    : line.join("");
}
