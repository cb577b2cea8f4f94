import type { bridge, companionBridge } from "./bridge-contract.ts";
import type { ApiOf } from "./bridge-kinds.ts";

/** The full bridge, published to the main window's page as `api`. */
export type BridgeApi = ApiOf<typeof bridge> & { readonly testLabel: string | null };

/** The companion window's `api`. */
export type CompanionApi = ApiOf<typeof companionBridge>;
