import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { readStored, writeStored } from "../../lib/page-storage.ts";
import { accountOfScope } from "./creation-target.ts";

/** The model chain that a user last chose for a new agent of one HQ. */
export interface ScopedDefaults {
  readonly model: string;
  readonly fallbackModels: readonly string[];
}

const KEY_PREFIX = "zelk-agent-creation-defaults:";

export function readScopedDefaults(scope: string): ScopedDefaults | null {
  const stored = readStored(preferenceKey(scope));
  if (!isRecord(stored)) return null;
  const { model, fallbackModels } = stored;
  const isChain =
    typeof model === "string" &&
    Array.isArray(fallbackModels) &&
    fallbackModels.every((id) => typeof id === "string");
  return isChain ? { model, fallbackModels } : null;
}

export const saveScopedDefaults = (scope: string, defaults: ScopedDefaults): void =>
  writeStored(preferenceKey(scope), defaults);

/** Without the id of the sign-in, so that the defaults outlive signing out and in again. */
function preferenceKey(scope: string): string {
  const parts = parseJson(scope);
  const account = parseJson(accountOfScope(scope));
  if (!Array.isArray(parts) || !Array.isArray(account)) return KEY_PREFIX + scope;
  return KEY_PREFIX + JSON.stringify([account.slice(0, 2), ...parts.slice(1)]);
}
