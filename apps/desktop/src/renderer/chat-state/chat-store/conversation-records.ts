import { withoutKey } from "../../lib/without.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { type ConversationRecords, noConversationRecords } from "./state.ts";

/** What changes for one conversation, by record; undefined takes the entry away. */
export type ConversationEntries = {
  readonly [Name in keyof ConversationRecords]?:
    | ConversationRecords[Name][ConversationKey]
    | undefined;
};

/** The records that were named; the very same one where its entry is what it was. */
export function withEntries(
  records: ConversationRecords,
  key: ConversationKey,
  entries: ConversationEntries,
): Partial<ConversationRecords> {
  const names = Object.keys(entries) as (keyof ConversationRecords)[];
  return Object.fromEntries(
    names.map((name) => [name, withEntry(records[name], key, entries[name])]),
  );
}

/** Nothing is left of a conversation that is gone. */
export const noEntries: ConversationEntries = Object.fromEntries(
  Object.keys(noConversationRecords).map((name) => [name, undefined]),
);

function withEntry<T>(record: Readonly<Record<string, T>>, key: string, entry: T | undefined) {
  if (entry === undefined) return withoutKey(record, key);
  return record[key] === entry ? record : { ...record, [key]: entry };
}
