import { create } from "zustand";
import type { GatewayStatus } from "../../../shared/hq.ts";
import { followGatewayStatus } from "../../hq-state/use-gateway-status.ts";

interface GatewayStatusStore {
  /** Null until it has been heard: what was true at the last visit needn't be any more. */
  readonly status: GatewayStatus | null;
  start(): void;
  stop(): void;
}

export const useGatewayStatusStore = create<GatewayStatusStore>()((set) => {
  let stopFollowing: (() => void) | null = null;
  return {
    status: null,
    start() {
      stopFollowing ??= followGatewayStatus((status) => set({ status }));
    },
    stop() {
      stopFollowing?.();
      stopFollowing = null;
      set({ status: null });
    },
  };
});
