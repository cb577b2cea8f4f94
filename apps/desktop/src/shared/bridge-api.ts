import type { bridge } from "./bridge-contract.ts";
import type { ApiOf } from "./bridge-kinds.ts";

/** The full bridge, published to the main window's page as `api`. */
export type BridgeApi = ApiOf<typeof bridge> & {
  readonly testLabel: string | null;
  /** The public key under which the account service knows this application; empty without one. */
  readonly accountKey: string;
};
