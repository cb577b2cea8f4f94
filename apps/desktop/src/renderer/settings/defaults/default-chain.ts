import type { DesktopSettings } from "../../../shared/settings.ts";
import { readCreationTarget } from "../../agent-parts/creation/creation-target.ts";
import {
  type ScopedDefaults,
  saveScopedDefaults,
} from "../../agent-parts/creation/scoped-defaults.ts";
import { api } from "../../lib/bridge.ts";

/** Saves run in the order of their edits, also when the page is left and opened again. */
let lastSave: Promise<unknown> = Promise.resolve();

export const readDefaults = (): Promise<DesktopSettings> =>
  lastSave.then(() => api().settingsGet());

/** Stores the chain for whoever is signed in now; `liveAccount` tells whether they still are. */
export function saveDefaultChain(chain: ScopedDefaults, liveAccount: () => string): Promise<void> {
  const account = liveAccount();
  const readScope = () =>
    readCreationTarget(account).then(
      ({ scope }) => scope,
      () => null,
    );

  const save = lastSave.then(async () => {
    const scope = await readScope();
    if (liveAccount() !== account) throw new Error("The account has changed.");
    await api().settingsSet({
      defaultModel: chain.model,
      defaultFallbackModels: chain.fallbackModels,
    });
    // Models of one HQ are no proposal for another.
    const isSameTarget = scope !== null && scope === (await readScope());
    if (isSameTarget && liveAccount() === account) saveScopedDefaults(scope, chain);
  });
  lastSave = save.catch(() => {});
  return save;
}
