/*
 * Keeps named values as JSON text in the settings table through two prepared statements: a set
 * replaces what the name held, and a get without a row gives the fallback.
 */
import { type Database, fromJson } from "./database.ts";

export type SettingsStore = ReturnType<typeof createSettingsStore>;

export function createSettingsStore({ sql }: Database) {
  const get = sql.prepare("SELECT value FROM settings WHERE name = ?");
  const put = sql.prepare("INSERT OR REPLACE INTO settings VALUES (?, ?)");
  return {
    get<T>(name: string, fallback: T): T {
      const row = get.get(name);
      return row ? fromJson<T>(row.value) : fallback;
    },
    set: (name: string, value: unknown) => void put.run(name, JSON.stringify(value)),
  };
}
