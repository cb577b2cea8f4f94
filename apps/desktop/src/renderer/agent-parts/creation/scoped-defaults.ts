import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { accountOfScope } from "./creation-target.ts";

/** The model chain that a user last chose for a new agent of one HQ. */
export interface ScopedDefaults {
  readonly model: string;
  readonly fallbackModels: readonly string[];
}

const KEY_PREFIX = "zelk-agent-creation-defaults:";

export function readScopedDefaults(scope: string): ScopedDefaults | null {
  try {
    const stored = parseJson(localStorage.getItem(preferenceKey(scope)));
    if (!isRecord(stored)) return null;
    const { model, fallbackModels } = stored;
    const isChain =
      typeof model === "string" &&
      Array.isArray(fallbackModels) &&
      fallbackModels.every((id) => typeof id === "string");
    return isChain ? { model, fallbackModels } : null;
  } catch {
    return null;
  }
}

export function saveScopedDefaults(scope: string, defaults: ScopedDefaults): void {
  try {
    localStorage.setItem(preferenceKey(scope), JSON.stringify(defaults));
  } catch {
    // The next draft then begins with the HQ's first model.
  }
}

/** Without the id of the sign-in, so that the defaults outlive signing out and in again. */
function preferenceKey(scope: string): string {
  const parts = parseJson(scope);
  const account = parseJson(accountOfScope(scope));
  if (!Array.isArray(parts) || !Array.isArray(account)) return KEY_PREFIX + scope;
  return KEY_PREFIX + JSON.stringify([account.slice(0, 2), ...parts.slice(1)]);
}
