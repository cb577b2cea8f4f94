/** Messaging channels, connectors and plugins, as the HQ keeps them. */

export type RoutingCondition =
  | { readonly type: "sender" | "group"; readonly ids: readonly string[] }
  | { readonly type: "default" };

export interface RoutingRule {
  readonly condition: RoutingCondition;
  readonly agentId: string;
  readonly allowList: readonly string[];
  readonly denyList: readonly string[];
}

export const MESSAGING_ADAPTERS = ["telegram", "whatsapp"] as const;

export type MessagingAdapter = (typeof MESSAGING_ADAPTERS)[number];

export interface ChannelRecord {
  readonly name: string;
  readonly adapter: MessagingAdapter;
  readonly registeredAt: string;
  readonly globalDenyList: readonly string[];
  readonly routing: readonly RoutingRule[];
}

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

export type ConnectorTransport =
  | { readonly type: "streamable-http" | "sse"; readonly url: string }
  | { readonly type: "stdio"; readonly command: string; readonly args?: readonly string[] };

export type ConnectorStatus =
  | "connected"
  | "reconnecting"
  | "awaiting_authorization"
  | "needs_reauth"
  | "error"
  | "disconnected";

export interface ConnectorRecord {
  readonly name: string;
  readonly transport: ConnectorTransport;
  readonly status: ConnectorStatus;
  readonly authUrl?: string;
  readonly error?: string;
  readonly tools: readonly string[];
  readonly plugin?: string;
}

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

export interface PluginRecord {
  readonly name: string;
  readonly displayName?: string;
  readonly version?: string;
  readonly description?: string;
  readonly builtin?: boolean;
  readonly source?: string;
  readonly status: string;
  readonly failure?: string;
  readonly enabled: boolean;
  readonly trusted: boolean;
  readonly activated: readonly string[];
  readonly noop: readonly string[];
  readonly scanVerdict?: string;
  readonly scanReasons?: readonly string[];
}

export interface PluginInstallRequest {
  readonly source: string;
  readonly name?: string;
}

export type PluginInstallAnswer =
  PluginRecord | { readonly installed: PluginRecord; readonly note: string };

export type PluginPatch = { readonly enabled: boolean } | { readonly trusted: boolean };
