import { oneByOne } from "../../../shared/one-by-one.ts";
import type { DesktopSettings } from "../../../shared/settings.ts";
import { api } from "../../lib/api.ts";
import type { ModelChain } from "../../providers/model-chain.ts";

/** In the order of the edits, also when the page is left and opened again. */
const inTurn = oneByOne();

export const readDefaults = (): Promise<DesktopSettings> => inTurn(() => api.settingsGet());

export const saveDefaultChain = ({ model, fallbackModels }: ModelChain): Promise<void> =>
  inTurn(() => api.settingsSet({ defaultModel: model, defaultFallbackModels: fallbackModels }));
