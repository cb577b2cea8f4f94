import { oneByOne } from "../../../shared/one-by-one.ts";
import { isRecord } from "../../../shared/records.ts";
import type { EntryFactory } from "../keychain/keychain-entry.ts";

/** By service, then by account. */
export type Secrets = Readonly<Record<string, Readonly<Record<string, string>>>>;

export const isSecrets = (value: unknown): value is Secrets =>
  isRecord(value) &&
  Object.values(value).every(
    (accounts) =>
      isRecord(accounts) && Object.values(accounts).every((secret) => typeof secret === "string"),
  );

/** One file that holds all secrets. It takes one call at a time. */
export interface SecretFile {
  /** Empty where there is no file yet. */
  load(): Promise<Secrets>;
  /** After a `load`. */
  save(secrets: Secrets): Promise<void>;
}

/** Fails when a store that finds no secrets must not begin empty. */
export type AllowEmpty = (keyFile: boolean) => Promise<void>;

/** Runs one whole call on the file, after those before it. */
export type WithFile = <T>(use: (file: SecretFile) => Promise<T>, isWrite: boolean) => Promise<T>;

export function inTurnsOn(file: SecretFile): WithFile {
  const inTurn = oneByOne();
  return (use) => inTurn(() => use(file));
}

/** The file as a keychain. What changes nothing isn't written. */
export function secretEntries(withFile: WithFile): EntryFactory {
  return (service, account) => {
    const change = (value: string | undefined) => async (file: SecretFile) => {
      const secrets = await file.load();
      const { [account]: before, ...others } = secrets[service] ?? {};
      if (before === value) return;
      const accounts = value === undefined ? others : { ...others, [account]: value };
      await file.save({ ...secrets, [service]: accounts });
    };
    return {
      getPassword: () => withFile(async (file) => (await file.load())[service]?.[account], false),
      setPassword: (value) => withFile(change(value), true),
      deletePassword: () => withFile(change(undefined), false),
    };
  };
}
