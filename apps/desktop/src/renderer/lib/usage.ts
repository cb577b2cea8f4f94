import { api } from "./api.ts";

export type UsageProperties = Readonly<Record<string, string | number | boolean>>;
export type Track = (event: string, properties?: UsageProperties) => void;

/** Sends one usage event; the main process decides whether it may leave the computer. */
export const track: Track = (event, properties) => {
  // Counting must never break what is counted.
  try {
    api.analyticsTrack(event, properties).catch(() => {});
  } catch {}
};

const MAX_ATTACHMENTS = 100;

export function clampAttachmentCount(count: number | undefined): number {
  return Math.min(Math.max(count ?? 0, 0), MAX_ATTACHMENTS);
}

const SETTINGS_SCREENS = new Map([
  ["connectors", "connectors"],
  ["ai-providers", "providers"],
  ["devices", "devices"],
]);

/** The name under which a route counts as a viewed screen. */
export function screenForPath(path: string): string | undefined {
  const [area, page] = path.split("/").filter(Boolean);
  switch (area) {
    case "chat":
      return "chat";
    case "agents":
      return page === undefined ? "agents" : "agent_detail";
    case "settings":
      return SETTINGS_SCREENS.get(page ?? "") ?? "settings";
    default:
      return undefined;
  }
}
