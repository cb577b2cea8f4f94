import { useState } from "react";
import type { GatewayConnectionStatus } from "../../../shared/hq.ts";
import { api } from "../../lib/bridge.ts";
import { ipcErrorMessage } from "../../lib/ipc-error.ts";
import { useFocusAfterWork } from "../../lib/use-focus-after-work.ts";
import { useIsShown } from "../../lib/use-is-shown.ts";
import { deployHq, tellFailure } from "../deployment.ts";
import {
  emptyRelayForm,
  emptyVpsForm,
  type RelayForm,
  relayPayload,
  type VpsForm,
  vpsPayload,
} from "./forms.ts";

type Action = "local" | "test" | "save" | "vps";

/** Of the last deployment, until it has worked: minutes later the wizard may long be gone. */
let unfinished: VpsForm = emptyVpsForm;

export type ConnectionWizard = ReturnType<typeof useConnectionWizard>;

/** Both forms, and the one action that may run with them. */
export function useConnectionWizard(onConnected: (status: GatewayConnectionStatus) => void) {
  const [relay, setRelay] = useState<RelayForm>(emptyRelayForm);
  const [vps, setVps] = useState(unfinished);
  // Every edit makes a new form, so no test holds for it, not even one that ends afterwards.
  const [tested, setTested] = useState<RelayForm | null>(null);
  const [running, setRunning] = useState<Action | null>(null);
  const [error, setError] = useState<string | null>(null);
  const keepFocus = useFocusAfterWork(running !== null);
  const isShown = useIsShown();

  async function run(action: Action, fallback: string, work: () => Promise<void>): Promise<void> {
    keepFocus();
    setRunning(action);
    setError(null);
    try {
      await work();
    } catch (failure) {
      const text = ipcErrorMessage(failure, fallback) || fallback;
      setError(text);
      // A deployment takes minutes, and nobody has to wait here for its end.
      if (!isShown() && action !== "test") tellFailure(text);
    }
    setRunning(null);
  }

  const connect = (action: Action, call: () => Promise<GatewayConnectionStatus | null>) =>
    run(action, "HQ update failed", async () => {
      const status = await call();
      if (status) onConnected(status);
    });

  return {
    relay,
    vps,
    running,
    error,
    isTested: tested === relay,
    editRelay(change: Partial<RelayForm>) {
      setRelay((form) => ({ ...form, ...change }));
      setError(null);
    },
    editVps: (change: Partial<VpsForm>) => setVps((form) => ({ ...form, ...change })),
    test: () =>
      run("test", "HQ connection test failed", async () => {
        setTested(null);
        const answer = await api().gatewayConnectionTest(relayPayload(relay));
        if (answer.ok) setTested(relay);
        else setError(answer.message);
      }),
    save: () => connect("save", () => api().gatewayConnectionSaveRelay(relayPayload(relay))),
    switchToLocal: () => connect("local", () => api().gatewayConnectionUseLocal()),
    deploy: () =>
      connect("vps", async () => {
        unfinished = vps;
        const status = await deployHq(vpsPayload(vps), isShown);
        unfinished = emptyVpsForm;
        return status;
      }),
    /** The HQ in use stays. What a server has begun goes on, and asks at its end. */
    cancel() {
      if (running === "local" || running === "save") {
        api()
          .gatewayConnectionKeep()
          .catch(() => {});
      }
    },
  };
}
