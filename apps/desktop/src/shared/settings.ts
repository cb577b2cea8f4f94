import { connectionProfile } from "./hq.ts";
import { flag, list, number, optional, type Read, record, text } from "./reader.ts";

/** The application's own preferences; a missing key means "not set". */
export type DesktopSettings = Read<typeof desktopSettings>;
export const desktopSettings = record({
  activeHqId: optional(text),
  setupCompletedAt: optional(text),
  gatewayConnection: optional(connectionProfile),
  accountEmail: optional(text),
  closeSheetSeen: optional(flag),
  companionWindowPos: optional(record({ x: number, y: number })),
  defaultModel: optional(text),
  defaultFallbackModels: optional(list(text)),
  /** The HQ that is being installed on a server. */
  deploying: optional(text),
  /** Written by older versions only. */
  hqId: optional(text),
});

/** Any other mode than "local" names an HQ elsewhere. */
export const isLocalHqInUse = ({ gatewayConnection }: DesktopSettings): boolean =>
  (gatewayConnection?.mode ?? "local") === "local";

/** What was typed and neither sent nor saved yet, by keys of the page's own. */
export type Drafts = Readonly<Record<string, unknown>>;

export interface KeptDrafts {
  /** Names the active HQ in the keys of its drafts. */
  readonly hq: string;
  readonly drafts: Drafts;
}

/** A key with the value undefined is removed from the file. */
export type SettingsPatch = Partial<DesktopSettings>;

/** All that pages write: the models of new agents. */
export const PAGE_SETTINGS = ["defaultModel", "defaultFallbackModels"] as const;
export type PageSettingsPatch = Pick<SettingsPatch, (typeof PAGE_SETTINGS)[number]>;
