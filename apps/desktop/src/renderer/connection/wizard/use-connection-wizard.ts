import { useState } from "react";
import { create } from "zustand";
import type { GatewayConnectionStatus } from "../../../shared/hq.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { useIsShown } from "../../asking/use-is-shown.ts";
import { api } from "../../lib/api.ts";
import { deployHq, forgetDeployment, tellFailure, useDeployment } from "../deployment.ts";
import {
  emptyRelayForm,
  emptyVpsForm,
  type RelayForm,
  relayPayload,
  type VpsForm,
  vpsPayload,
} from "./forms.ts";

export type Action = "local" | "known" | "test" | "save" | "vps";

/** Until they have worked. They hold secrets, so they live only as long as the page. */
const useForms = create<{ relay: RelayForm; vps: VpsForm }>(() => ({
  relay: emptyRelayForm,
  vps: emptyVpsForm,
}));

export type ConnectionWizard = ReturnType<typeof useConnectionWizard>;

/** Both forms, and the one action that may run with them. */
export function useConnectionWizard(onConnected: (status: GatewayConnectionStatus) => void) {
  const { relay, vps } = useForms();
  // Every edit makes a new form, so no test holds for it, not even one that ends afterwards.
  const [tested, setTested] = useState<RelayForm | null>(null);
  const [running, setRunning] = useState<Action | null>(null);
  const [failure, setFailure] = useState<{ action: Action; text: string } | null>(null);
  const [knownId, setKnownId] = useState<string | null>(null);
  const isShown = useIsShown();

  async function run(action: Action, fallback: string, work: () => Promise<void>): Promise<void> {
    setRunning(action);
    setFailure(null);
    try {
      await work();
    } catch (error) {
      const text = ipcErrorMessage(error, fallback) || fallback;
      setFailure({ action, text });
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
    failure,
    /** The HQ that `chooseKnown` is about. */
    knownId,
    isTested: tested === relay,
    editRelay(change: Partial<RelayForm>) {
      useForms.setState({ relay: { ...relay, ...change } });
      setFailure(null);
    },
    editVps: (change: Partial<VpsForm>) => useForms.setState({ vps: { ...vps, ...change } }),
    test: () =>
      run("test", "HQ connection test failed", async () => {
        setTested(null);
        const answer = await api.gatewayConnectionTest(relayPayload(relay));
        if (answer.ok) setTested(relay);
        else setFailure({ action: "test", text: answer.message });
      }),
    save: () =>
      connect("save", async () => {
        const status = await api.gatewayConnectionSaveRelay(relayPayload(relay));
        if (status && useForms.getState().relay === relay) {
          useForms.setState({ relay: emptyRelayForm });
        }
        return status;
      }),
    switchToLocal: () => connect("local", () => api.gatewayConnectionUseLocal()),
    chooseKnown(id: string) {
      setKnownId(id);
      return connect("known", async () => {
        const status = await api.hqUseOther(id);
        // A new one on a server is among them, and needs no second choice.
        const { deployment } = useDeployment.getState();
        const isNew = status?.profile.gatewayId === deployment?.name;
        if (isNew && deployment?.state !== "running") forgetDeployment();
        return status;
      });
    },
    deploy: () =>
      connect("vps", async () => {
        const status = await deployHq(vpsPayload(vps), isShown);
        if (useForms.getState().vps === vps) useForms.setState({ vps: emptyVpsForm });
        return status;
      }),
    /** The HQ in use stays. What a server has begun goes on, and asks at its end. */
    cancel() {
      useForms.setState({ relay: emptyRelayForm, ...(running !== "vps" && { vps: emptyVpsForm }) });
      if (running === "local" || running === "known" || running === "save") {
        api.gatewayConnectionKeep().catch(() => {});
      }
    },
  };
}
