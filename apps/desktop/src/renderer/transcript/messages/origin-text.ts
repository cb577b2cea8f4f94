/** The texts that the HQ wraps for the model, as people read them. */

/** What another agent wrote: the element of the message's own id, or else the first complete one. */
export function agentMessageBody(text: string, messageId: string): string {
  if (!text.trimStart().startsWith("<agent-message")) return text;
  const elements = [...text.matchAll(AGENT_MESSAGE)];
  const own = elements.find(([, id]) => id === messageId) ?? elements[0];
  return own?.[2]?.trim() ?? "";
}

/** Looks ahead only, so that an element inside another one is found as well. */
const AGENT_MESSAGE = /(?=<agent-message id="([^"]*)"[^>]*>([\s\S]*?)<\/agent-message id="\1">)/g;

/** A handed-over request without the line that names its chat: the row links to it. */
export const handoffBody = (text: string): string =>
  text.replace(/^\(Started from your chat “[^”\n]*”\.\)\n*/, "");

/** What a notification of background work says in one line. */
export function notificationRowLabel(text: string): string {
  const summaries = captures(text, /<summary>([\s\S]*?)<\/summary>/g);
  if (summaries.length > 0) return summaries.join(" · ");
  const senders = captures(text, /<subagent-message from="([\s\S]*?)">/g);
  if (senders.length > 0) return `Message from ${senders.map(unescapeAttribute).join(", ")}`;
  return "Background task update";
}

const captures = (text: string, pattern: RegExp): string[] =>
  [...text.matchAll(pattern)].map(([, value = ""]) => value.trim()).filter(Boolean);

const unescapeAttribute = (value: string): string =>
  value
    .replaceAll("&quot;", '"')
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&amp;", "&");
