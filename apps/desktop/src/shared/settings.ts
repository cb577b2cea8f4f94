import type { GatewayConnectionProfile } from "./hq.ts";

/** The application's own preferences; a missing key means "not set". */
export interface DesktopSettings {
  readonly activeHqId?: string;
  readonly setupCompletedAt?: string;
  readonly gatewayConnection?: GatewayConnectionProfile;
  readonly accountEmail?: string;
  readonly closeSheetSeen?: boolean;
  readonly companionWindowPos?: { readonly x: number; readonly y: number };
  readonly defaultModel?: string;
  readonly defaultFallbackModels?: readonly string[];
  /** The HQ that is being installed on a server. */
  readonly deploying?: string;
  /** Written by older versions only. */
  readonly hqId?: string;
}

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
export type SettingsPatch = {
  readonly [K in keyof DesktopSettings]?: DesktopSettings[K] | undefined;
};

/** All that pages write: the models of new agents. */
export type PageSettingsPatch = Pick<SettingsPatch, "defaultModel" | "defaultFallbackModels">;
