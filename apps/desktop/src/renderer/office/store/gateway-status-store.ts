import { create } from "zustand";
import type { GatewayStatus } from "../../../shared/hq.ts";
import { api } from "../../lib/bridge.ts";

interface GatewayStatusStore {
  /** The last one heard; it stays while nobody listens. */
  readonly status: GatewayStatus;
  start(): void;
  stop(): void;
}

export const useGatewayStatusStore = create<GatewayStatusStore>()((set) => {
  let unsubscribe: (() => void) | null = null;
  return {
    status: "starting",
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
    },
  };
});
