import type { BridgeApi } from "../../shared/bridge-api.ts";

declare global {
  interface Window {
    /** Published by the bridge script before the page's own scripts run. */
    readonly api: BridgeApi;
  }
}

/** Read at each call, so that tests can put their own bridge in place. */
export const api = (): BridgeApi => window.api;
