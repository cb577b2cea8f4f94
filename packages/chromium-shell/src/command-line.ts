import type { CommandLine } from "electron";

const switches = new Map<string, string>();

/** Of its switches the layer heeds "password-store" alone. */
export const commandLine = {
  hasSwitch: (name) => switches.has(name),
  getSwitchValue: (name) => switches.get(name) ?? "",
  appendSwitch(name, value = "") {
    switches.set(name, value);
  },
} satisfies Partial<CommandLine>;
