import { create } from "zustand";
import type { GatewayConnectionStatus, VpsDeployRequest } from "../../shared/hq.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { api } from "../lib/api.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";

interface Deployment {
  /** The new HQ's id. */
  readonly name: string;
  /** "asking": it is ready, and a user who has left its page is asked whether to use it. */
  readonly state: "running" | "asking" | "later" | "interrupted";
}

interface DeploymentStore {
  readonly deployment: Deployment | null;
}

/** The HQ that is being installed on a server. It takes minutes, so it outlives the page. */
export const useDeployment = create<DeploymentStore>()(() => ({ deployment: null }));

/** What became of it while no page was there to hear it. */
export async function followDeployment(): Promise<void> {
  const found = await api.gatewayDeployment();
  if (!found) return;
  const { name, state } = found;
  if (state === "interrupted") return show({ name, state });
  if (state === "running") {
    show({ name, state });
    try {
      await api.gatewayDeploymentEnd();
    } catch (failure) {
      show(null);
      return tellFailure(ipcErrorMessage(failure));
    }
  }
  show({ name, state: "asking" });
}

/** To a user who has left; a toast has no room for a server's output. */
export function tellFailure(text: string): void {
  useUndoToastStore.getState().show(text.replace(/^([^:\n]*): [\s\S]*\n/, "$1: "));
}

const show = (deployment: Deployment | null) => useDeployment.setState({ deployment });

/** Changes to the new HQ if it is still awaited then. Otherwise the answer is null, and the user is asked. */
export async function deployHq(
  request: VpsDeployRequest,
  isAwaited: () => boolean,
): Promise<GatewayConnectionStatus | null> {
  const name = request.gatewayId.trim();
  const { deployment: before } = useDeployment.getState();
  show({ name, state: "running" });
  try {
    await api.gatewayDeployVps(request);
  } catch (failure) {
    show(before);
    throw failure;
  }
  if (!isAwaited()) {
    show({ name, state: "asking" });
    return null;
  }
  try {
    return await chooseDeployedHq();
  } finally {
    if (useDeployment.getState().deployment) show({ name, state: "later" });
  }
}

export async function chooseDeployedHq(): Promise<GatewayConnectionStatus | null> {
  const status = await api.gatewayUseDeployed();
  if (status) show(null);
  return status;
}

export const forgetDeployment = (): void => show(null);

export function askLater(): void {
  const { deployment } = useDeployment.getState();
  if (deployment?.state === "asking") show({ ...deployment, state: "later" });
}
