/*
 * Keeps the installed plugins as records and works out what they bring. Which contributions count
 * depends on two switches, enabled and trusted, and is computed afresh from the store at each
 * call. Installing, switching and removing all run inside changing, which compares the connectors
 * before and after and sends an event for each difference. The built-in plugin stands in front of
 * the stored ones and can't be changed.
 */
import {
  BUNDLED_PROVIDERS_PLUGIN,
  CODE_KINDS,
  type PluginRecord,
} from "@orvanta/desktop/shared/integrations.ts";
import type { RuntimePlugins } from "@orvanta/desktop/shared/models.ts";
import { PROVIDERS } from "../../catalogue/providers.ts";
import { conflict, found, invalid } from "../../failure.ts";
import { addressableName, text } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { Area, HqCore } from "../area.ts";
import { type Manifest, readManifest, scan } from "./manifest.ts";

/**
 * The manifest says what a plugin brings; these fields are the HQ's own. An install sets them all,
 * and later only the two switches can change.
 */
interface Plugin extends Manifest {
  readonly source: string;
  readonly enabled: boolean;
  readonly trusted: boolean;
}

export interface Contribution {
  readonly name: string;
  readonly plugin: string;
}

export interface Plugins extends Area {
  /** What the plugins bring of one kind, as far as it is in effect; a name is the first one's. */
  contributions(kind: string): Contribution[];
}

/**
 * This one isn't in the store, and recordOf knows it by identity, so it has to be passed on as
 * this very object: a copy would no longer count as built in. Its list of providers is empty
 * because the runtime route adds PROVIDERS itself.
 */
const BUILT_IN: Plugin = {
  name: BUNDLED_PROVIDERS_PLUGIN,
  version: "1.0.0",
  description: "The AI providers that come with the HQ.",
  source: `bundled://${BUNDLED_PROVIDERS_PLUGIN}`,
  contributes: { providers: [] },
  enabled: true,
  trusted: true,
};

const REPLACED = "It replaces the copy that was there, and its code waits for your trust.";

/** Of a plugin only the manifest is kept; none of its code is ever run. */
export function openPlugins({ database, events }: HqCore): Plugins {
  const installed = openRecords<Plugin>(database, "plugin");
  const all = () => [BUILT_IN, ...installed.all()];
  const list = () => ({ records: all().map(recordOf) });

  // The filter for what is in effect runs before duplicates are dropped. If two plugins bring
  // "search", the first one's counts; once the first is disabled, the second one's takes its
  // place.
  const contributions = (kind: string) =>
    all()
      .filter((plugin) => isInEffect(plugin, kind))
      .flatMap((one) => (one.contributes[kind] ?? []).map((name) => ({ name, plugin: one.name })))
      .filter(({ name }, at, brought) => brought.findIndex((one) => one.name === name) === at);

  /** Connectors come and go with the plugins that bring them. */
  function changing<Result>(change: () => Result): Result {
    // Names are compared, not plugins. Going from "a" to "a" and "b" sends one event, for "b",
    // while a connector that merely passes to another plugin sends none. The change has to be
    // finished when it returns, since the second look follows at once.
    const connectors = () => new Set(contributions("mcp").map(({ name }) => name));
    const before = connectors();
    const result = change();
    const after = connectors();
    for (const name of after) if (!before.has(name)) events.send("mcp:server-added", { name });
    for (const name of before) if (!after.has(name)) events.send("mcp:server-removed", { name });
    return result;
  }

  const keep = (plugin: Plugin) => changing(() => installed.put(plugin.name, plugin));

  // The built-in name is refused before the look-up, so it reads as a conflict and not as a
  // missing plugin.
  const get = (name: string): Plugin => found(installed.get(notBuiltIn(name)), "The plugin");

  /** Trust was given to the code that was there before, so it isn't carried over. */
  function install(source: string, givenName?: string): Plugin {
    const manifest = readManifest(source);
    // A name given by the user goes before the manifest's. It is compared with the built-in one
    // last, in the form in which it will be stored.
    const name = notBuiltIn(addressableName(givenName ?? manifest.name));
    // The manifest is spread first, so that the chosen name replaces its own.
    return keep({ ...manifest, name, source, enabled: true, trusted: false });
  }

  return {
    contributions,
    routes: {
      "GET /plugins": list,
      "POST /plugins/reload": list,
      "POST /plugins/install": ({ body }) => {
        const source = text(body, "source");
        // The names are taken before the install, because afterwards the new plugin is always
        // among them and every install would look like a replacement.
        const before = installed.all().map(({ name }) => name);
        const plugin = install(source, "name" in body ? text(body, "name") : undefined);
        const record = { ...recordOf(plugin), ...scan(source) };
        return before.includes(plugin.name) ? { installed: record, note: REPLACED } : record;
      },
      "PUT /plugins/:name": ({ params: [name], body }) => {
        const plugin = get(name);
        // A field that is left out keeps its value, so {"enabled": false} doesn't touch the trust.
        // A null isn't replaced by the default and is refused below.
        const { enabled = plugin.enabled, trusted = plugin.trusted } = body;
        if (typeof enabled !== "boolean" || typeof trusted !== "boolean") {
          throw invalid('"enabled" and "trusted" are true or false.');
        }
        return recordOf(keep({ ...plugin, enabled, trusted }));
      },
      "DELETE /plugins/:name": ({ params: [name] }) =>
        changing(() => installed.remove(get(name).name)),
      "GET /runtime/plugins": (): RuntimePlugins => ({
        providers: [
          ...PROVIDERS,
          ...contributions("providers")
            .filter(({ name }) => !PROVIDERS.some(({ id }) => id === name))
            .map(({ name, plugin }) => ({ id: name, label: name, pluginName: plugin })),
        ],
        plugins: all()
          .filter(({ enabled }) => enabled)
          .map(({ name, displayName, version }) => ({ name, displayName, version })),
      }),
    },
    // The first plugin is stored a second time with trust, as install never gives it; the second
    // plugin stays untrusted, so both states can be seen.
    furnish() {
      const trusted = install("git:crew/release-notes");
      keep({ ...trusted, trusted: true });
      install("git:crew/uptime-checks");
    },
  };
}

/**
 * Hands the name back, so that the check can be wrapped around any use of a name.
 */
function notBuiltIn(name: string): string {
  if (name !== BUILT_IN.name) return name;
  throw conflict("A built-in plugin can't be changed.");
}

/**
 * Kinds listed in CODE_KINDS need trust as well; for the others it is enough that the plugin is
 * enabled.
 */
const isInEffect = ({ enabled, trusted }: Plugin, kind: string) =>
  enabled && (trusted || !CODE_KINDS.includes(kind));

/**
 * Each kind lands in exactly one of "activated" and "noop". A disabled plugin has all of its kinds
 * in "noop".
 */
function recordOf(plugin: Plugin): PluginRecord {
  const { contributes, ...shown } = plugin;
  const kinds = Object.keys(contributes);
  return {
    ...shown,
    builtin: plugin === BUILT_IN,
    status: plugin.enabled ? "loaded" : "disabled",
    activated: kinds.filter((kind) => isInEffect(plugin, kind)),
    noop: kinds.filter((kind) => !isInEffect(plugin, kind)),
  };
}
