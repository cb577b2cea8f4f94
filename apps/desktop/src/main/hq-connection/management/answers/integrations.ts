import type {
  ChannelRecord,
  ConnectorRecord,
  ConnectorTransport,
  PluginInstallAnswer,
  PluginRecord,
  RoutingCondition,
  RoutingRule,
} from "../../../../shared/integrations.ts";
import { isRecord } from "../../../../shared/records.ts";
import {
  byKind,
  flag,
  ifGiven,
  list,
  optional,
  orElse,
  type Reader,
  record,
  shownText,
  text,
  wholeList,
} from "../../../lib/reader.ts";

const people = wholeList(text);

export const named = wholeList(record<{ readonly name: string }>({ name: text }));

const some = record<Exclude<RoutingCondition, { readonly type: "default" }>>({
  type: text,
  ids: people,
});

/** A change writes back all who may write to an agent, so none of them may be missing. */
export const channel = record<ChannelRecord>({
  name: text,
  adapter: text,
  registeredAt: orElse(text, ""),
  globalDenyList: people,
  routing: wholeList(
    record<RoutingRule>({
      condition: byKind<RoutingCondition>("type", { sender: some, group: some }),
      agentId: text,
      allowList: people,
      denyList: people,
    }),
  ),
});

const remote = record<Exclude<ConnectorTransport, { readonly type: "stdio" }>>({
  type: text,
  url: shownText,
});

export const connector = record<ConnectorRecord>({
  name: text,
  transport: byKind<ConnectorTransport>("type", {
    "streamable-http": remote,
    sse: remote,
    stdio: record<Extract<ConnectorTransport, { readonly type: "stdio" }>>({
      type: text,
      command: shownText,
      args: ifGiven(list(shownText)),
    }),
  }),
  status: text,
  authUrl: optional(text),
  error: optional(text),
  tools: orElse(list(text), []),
  plugin: optional(text),
});

/** What runs code and whether it is trusted must be right. */
export const plugin = record<PluginRecord>({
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

export const plugins = record<{ readonly records: PluginRecord[] }>({
  records: list(plugin, "name"),
});

const replacedPlugin = record<Exclude<PluginInstallAnswer, PluginRecord>>({
  installed: plugin,
  note: orElse(text, ""),
});

export const pluginInstallAnswer: Reader<PluginInstallAnswer> = (value, place) =>
  (isRecord(value) && "installed" in value ? replacedPlugin : plugin)(value, place);
