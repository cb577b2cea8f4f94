import { type Database, fromJson } from "./database.ts";

export interface SettingsStore {
  get<T>(name: string, fallback: T): T;
  set(name: string, value: unknown): void;
}

export function createSettingsStore({ sql }: Database): SettingsStore {
  const get = sql.prepare("SELECT value FROM settings WHERE name = ?");
  const put = sql.prepare("INSERT OR REPLACE INTO settings VALUES (?, ?)");
  return {
    get<T>(name: string, fallback: T): T {
      const row = get.get(name);
      return row ? fromJson<T>(row.value) : fallback;
    },
    set: (name, value) => void put.run(name, JSON.stringify(value)),
  };
}

/** Who decides whether an input joins the running reply. */
export type RoutingMode = "auto" | "ask";

export const routingMode = (settings: SettingsStore): RoutingMode =>
  settings.get<RoutingMode>("routingMode", "auto");
