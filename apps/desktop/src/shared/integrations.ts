import {
  byKind,
  flag,
  ifGiven,
  list,
  optional,
  orElse,
  type Read,
  type Reader,
  record,
  shownText,
  text,
  wholeList,
  word,
} from "./reader.ts";
import { isRecord } from "./records.ts";

/** Messaging channels, connectors and plugins, as the HQ keeps them. */

const some = record({ type: word<"sender" | "group">(), ids: wholeList(text) });

export type RoutingCondition = Read<typeof some> | { readonly type: "default" };

export type RoutingRule = Read<typeof rule>;
const rule = record({
  condition: byKind("type", { sender: some, group: some }) as Reader<RoutingCondition>,
  agentId: text,
  allowList: wholeList(text),
  denyList: wholeList(text),
});

export const MESSAGING_ADAPTERS = ["telegram", "whatsapp"] as const;

export type MessagingAdapter = (typeof MESSAGING_ADAPTERS)[number];

/** A change writes back all who may write to an agent, so none of them may be missing. */
export type ChannelRecord = Read<typeof channel>;
export const channel = record({
  name: text,
  adapter: word<MessagingAdapter>(),
  registeredAt: orElse(text, ""),
  globalDenyList: wholeList(text),
  routing: wholeList(rule),
});

export interface ChannelConfig {
  readonly name: string;
  readonly adapter: MessagingAdapter;
  readonly token?: string;
  readonly globalDenyList?: readonly string[];
  readonly routing: readonly RoutingRule[];
  readonly whatsappPairingId?: string;
}

export type ChannelPatch = Partial<Pick<ChannelRecord, "globalDenyList" | "routing">>;

export interface TelegramBot {
  readonly username: string;
  readonly firstName: string;
}

const remote = record({ type: word<"streamable-http" | "sse">(), url: shownText });

export type ConnectorTransport = Read<typeof transport>;
const transport = byKind("type", {
  "streamable-http": remote,
  sse: remote,
  stdio: record({ type: word<"stdio">(), command: shownText, args: ifGiven(list(shownText)) }),
});

export type ConnectorStatus =
  | "connected"
  | "reconnecting"
  | "awaiting_authorization"
  | "needs_reauth"
  | "error"
  | "disconnected";

export type ConnectorRecord = Read<typeof connector>;
export const connector = record({
  name: text,
  transport,
  status: word<ConnectorStatus>(),
  authUrl: optional(text),
  error: optional(text),
  tools: orElse(list(text), []),
  plugin: optional(text),
});

export interface ConnectorConfig {
  readonly name: string;
  readonly transport: ConnectorTransport;
  readonly env?: Readonly<Record<string, string>>;
  readonly auth?: {
    readonly type: "oauth";
    readonly clientId?: string;
    readonly clientSecret?: string;
    readonly issuer?: string;
  };
}

export interface ConnectorStatusChange {
  readonly serverName: string;
  readonly status: ConnectorStatus | "removed";
}

/** The built-in plugin that brings the AI providers. */
export const BUNDLED_PROVIDERS_PLUGIN = "zelk-core-providers";

/** The kinds of a plugin's contributions that run code on the HQ's machine, and so need trust. */
export const CODE_KINDS = ["bin", "hooks", "mcp", "providers"];

/** What runs code and whether it is trusted must be right. */
export type PluginRecord = Read<typeof plugin>;
export const plugin = record({
  name: text,
  displayName: optional(shownText),
  version: optional(shownText),
  description: optional(shownText),
  builtin: optional(flag),
  source: optional(text),
  status: orElse(text, ""),
  failure: optional(text),
  enabled: flag,
  trusted: flag,
  activated: wholeList(text),
  noop: wholeList(text),
  scanVerdict: optional(text),
  scanReasons: optional(list(shownText)),
});

export const plugins = record({ records: list(plugin, "name") });

export interface PluginInstallRequest {
  readonly source: string;
  readonly name?: string;
}

const replacedPlugin = record({ installed: plugin, note: orElse(text, "") });

export type PluginInstallAnswer = PluginRecord | Read<typeof replacedPlugin>;
export const pluginInstallAnswer: Reader<PluginInstallAnswer> = (value, place) =>
  (isRecord(value) && "installed" in value ? replacedPlugin : plugin)(value, place);

export type PluginPatch = { readonly enabled: boolean } | { readonly trusted: boolean };

/** Also of entries that can't be shown. */
export const named = wholeList(record({ name: text }));
