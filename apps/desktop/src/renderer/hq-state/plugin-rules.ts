import {
  BUNDLED_PROVIDERS_PLUGIN,
  CODE_KINDS,
  type PluginRecord,
} from "../../shared/integrations.ts";
import { visibleText } from "../../shared/visible-text.ts";

export const codeComponentsOf = ({ activated, noop }: PluginRecord): string[] =>
  [...new Set([...activated, ...noop])].filter((kind) => CODE_KINDS.includes(kind));

export const needsTrust = (plugin: PluginRecord): boolean =>
  plugin.enabled && !plugin.trusted && codeComponentsOf(plugin).length > 0;

export const isBuiltin = ({ builtin, source }: PluginRecord): boolean =>
  builtin === true || source?.startsWith("bundled://") === true;

export function pluginTitle({ name, displayName }: PluginRecord): string {
  const title = displayName || visibleText(name);
  return name === BUNDLED_PROVIDERS_PLUGIN && title === name ? "AI providers" : title;
}

/** No agent works without the AI providers, so nothing offers to switch them off. */
export function pluginControls(
  plugin: PluginRecord,
): Record<"toggle" | "trust" | "remove", boolean> {
  const { enabled, trusted } = plugin;
  const isVital = plugin.name === BUNDLED_PROVIDERS_PLUGIN;
  return {
    toggle: !(isVital && enabled),
    trust: enabled && codeComponentsOf(plugin).length > 0 && !(isVital && trusted),
    remove: !isBuiltin(plugin),
  };
}
