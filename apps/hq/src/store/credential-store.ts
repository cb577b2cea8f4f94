import type { ProviderKeyCheck } from "@orvanta/desktop/shared/models.ts";
import { type Database, fromJson } from "./database.ts";

const NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };

interface CredentialRecord {
  /** What a provider would say to it. */
  readonly refused: boolean;
  readonly check: ProviderKeyCheck;
}

export type CredentialStore = ReturnType<typeof createCredentialStore>;

/**
 * Remembers which credentials there are. The values aren't kept: no provider is ever called here,
 * and what isn't stored can't leak.
 */
export function createCredentialStore({ sql, transaction }: Database) {
  const names = sql.prepare("SELECT name FROM credentials ORDER BY rowid");
  const record = sql.prepare("SELECT record FROM credentials WHERE name = ?");
  const put = sql.prepare(
    `INSERT INTO credentials (name, record) VALUES (?, ?)
     ON CONFLICT (name) DO UPDATE SET record = excluded.record`,
  );
  const remove = sql.prepare("DELETE FROM credentials WHERE name = ?");
  const rename = sql.prepare("UPDATE OR REPLACE credentials SET name = ? WHERE name = ?");

  const save = (name: string, value: string) => {
    const saved: CredentialRecord = { refused: /invalid/i.test(value), check: NOT_CHECKED };
    put.run(name, JSON.stringify(saved));
  };
  const get = (name: string): CredentialRecord | undefined => {
    const row = record.get(name);
    return row && fromJson(row.record);
  };

  return {
    names: () => names.all().map((row) => String(row.name)),
    save,
    remove: (name: string) => void remove.run(name),
    rename: (from: string, to: string) => void rename.run(to, from),

    /** A pasted key takes the place of a sign-in with the same name. */
    saveProviderKey: (provider: string, name: string, value: string) =>
      transaction(() => {
        save(keyName(provider, name), value);
        remove.run(refreshName(provider, name));
      }),
    saveSignIn: (provider: string, name: string, access: string, refresh: string) =>
      transaction(() => {
        save(keyName(provider, name), access);
        save(refreshName(provider, name), refresh);
      }),
    removeProviderKey: (provider: string, name: string) =>
      transaction(() => {
        remove.run(keyName(provider, name));
        remove.run(refreshName(provider, name));
      }),

    lastCheck: (provider: string, name: string): ProviderKeyCheck =>
      get(keyName(provider, name))?.check ?? NOT_CHECKED,
    check(provider: string, name: string): ProviderKeyCheck {
      const known = get(keyName(provider, name));
      if (!known) return NOT_CHECKED;
      const check: ProviderKeyCheck = {
        result: known.refused ? "not_accepted" : "accepted",
        checkedAt: new Date().toISOString(),
      };
      put.run(keyName(provider, name), JSON.stringify({ ...known, check }));
      return check;
    },
  };
}

const keyName = (provider: string, name: string) => `${provider}-api-key:${name}`;
const refreshName = (provider: string, name: string) => `${provider}-oauth-refresh:${name}`;
