import { type Database, fromJson } from "./database.ts";

/** Records of one kind by their key, in the order in which they were first put. */
export interface Records<Item> {
  all(): readonly Item[];
  get(key: string): Item | undefined;
  put(key: string, item: Item): Item;
  remove(key: string): void;
  removeWhere(fits: (item: Item) => boolean): void;
}

export function openRecords<Item>({ sql }: Database, kind: string): Records<Item> {
  const all = sql.prepare("SELECT key, record FROM records WHERE kind = ? ORDER BY rowid");
  const get = sql.prepare("SELECT record FROM records WHERE kind = ? AND key = ?");
  const put = sql.prepare(
    "INSERT INTO records VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET record = excluded.record",
  );
  const remove = sql.prepare("DELETE FROM records WHERE kind = ? AND key = ?");
  /** Only this program writes here, and some look at all of them twice a second. */
  let known: readonly Item[] | undefined;

  return {
    all() {
      if (known) return known;
      const items = all.all(kind).map(({ record }) => fromJson<Item>(record));
      // A transaction may yet take back what it wrote.
      if (!sql.isTransaction) known = items;
      return items;
    },
    get(key) {
      const row = get.get(kind, key);
      return row && fromJson<Item>(row.record);
    },
    put(key, item) {
      known = undefined;
      put.run(kind, key, JSON.stringify(item));
      return item;
    },
    remove(key) {
      known = undefined;
      remove.run(kind, key);
    },
    removeWhere(fits) {
      known = undefined;
      for (const { key, record } of all.all(kind)) {
        if (fits(fromJson<Item>(record))) remove.run(kind, String(key));
      }
    },
  };
}
