import type { DesktopSettings } from "../../../shared/settings.ts";
import { createTurns } from "../../../shared/turns.ts";
import { readCreationTarget } from "../../agent-parts/creation/creation-target.ts";
import {
  type ScopedDefaults,
  saveScopedDefaults,
} from "../../agent-parts/creation/scoped-defaults.ts";
import { api } from "../../lib/bridge.ts";

/** In the order of the edits, also when the page is left and opened again. */
const inTurn = createTurns();

export const readDefaults = (): Promise<DesktopSettings> => inTurn(() => api().settingsGet());

/** Stores the chain for the current user; `liveAccount` tells who is signed in by then. */
export function saveDefaultChain(chain: ScopedDefaults, liveAccount: () => string): Promise<void> {
  const account = liveAccount();
  const readScope = () =>
    readCreationTarget(account).then(
      ({ scope }) => scope,
      () => null,
    );

  return inTurn(async () => {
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
}
