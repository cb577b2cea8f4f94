import { expect, test } from "vitest";
import { BUNDLED_PROVIDERS_PLUGIN, type PluginRecord } from "../../shared/integrations.ts";
import { pluginControls } from "./plugin-rules.ts";

const plugin = {
  name: "p",
  status: "loaded",
  enabled: true,
  trusted: false,
  activated: [],
  noop: ["mcp"],
};
const providers = { name: BUNDLED_PROVIDERS_PLUGIN, source: "bundled://providers" };

test.each<[string, Partial<PluginRecord>, string[]]>([
  ["with code", {}, ["toggle", "trust", "remove"]],
  ["without code", { noop: ["skills"] }, ["toggle", "remove"]],
  ["that is off", { enabled: false, builtin: true }, ["toggle"]],
  ["of the providers, at work", { ...providers, trusted: true }, []],
  ["of the providers, untrusted", providers, ["trust"]],
  ["of the providers, off", { ...providers, enabled: false }, ["toggle"]],
])("the controls of a plugin %s", (_, fields, shown) => {
  const controls = Object.entries(pluginControls({ ...plugin, ...fields }));
  expect(controls.filter(([, isShown]) => isShown).map(([name]) => name)).toEqual(shown);
});
