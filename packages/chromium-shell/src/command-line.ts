import type { CommandLine } from "electron";

const switches = new Set<string>();

/** Of its switches the layer heeds "password-store" alone, and of that only whether it is there. */
export const commandLine = {
  hasSwitch: (name) => switches.has(name),
  appendSwitch: (name) => void switches.add(name),
} satisfies Partial<CommandLine>;
