import { create } from "zustand";
import type { GatewayStatus } from "../../../shared/hq.ts";
import { api } from "../../lib/bridge.ts";

interface GatewayStatusStore {
  /** Null until it has been heard: what was true at the last visit needn't be any more. */
  readonly status: GatewayStatus | null;
  start(): void;
  stop(): void;
}

export const useGatewayStatusStore = create<GatewayStatusStore>()((set) => {
  let unsubscribe: (() => void) | null = null;
  return {
    status: null,
    start() {
      if (unsubscribe) return;
      const own = api().gatewayOnStatus((status) => set({ status }));
      unsubscribe = own;
      api()
        .gatewayGetStatus()
        .then((status) => unsubscribe === own && set({ status }))
        .catch(() => {});
    },
    stop() {
      unsubscribe?.();
      unsubscribe = null;
      set({ status: null });
    },
  };
});
