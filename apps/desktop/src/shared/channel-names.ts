import { MESSAGING_ADAPTERS } from "./integrations.ts";

/** Addresses fold the dots, and the wizards' pages, in any case, win over a channel's own page. */
const UNREACHABLE_NAMES = ["", ".", "..", ...MESSAGING_ADAPTERS.map((adapter) => `new-${adapter}`)];

/** Why a new channel can't have this name. */
export function channelNameFault(name: string, taken: readonly string[]): string | null {
  if (UNREACHABLE_NAMES.includes(name.trim().toLowerCase())) {
    return `"${name}" can't be the name of a connection. Choose another name.`;
  }
  return taken.includes(name)
    ? `A connection named "${name}" already exists. Choose another name.`
    : null;
}

/** The wanted name, with the lowest number that makes it a free one. */
export function freeChannelName(wanted: string, taken: readonly string[]): string {
  let name = wanted;
  for (let number = 2; taken.includes(name); number += 1) name = `${wanted} ${number}`;
  return name;
}
