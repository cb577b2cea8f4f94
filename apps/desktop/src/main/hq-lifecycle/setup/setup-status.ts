import type { SetupStatus } from "../../../shared/setup.ts";
import {
  type GatewayManagementClient,
  PATIENTLY,
} from "../../hq-connection/management/gateway-management-client.ts";
import {
  type CredentialReader,
  readHasAiProviderCredential,
} from "../../hq-connection/management/provider-catalog.ts";
import type { SecretStoreRecovery } from "../secrets/recovery/recovery.ts";
import { type SecretStoreLock, secretStoreLockReason } from "../secrets/secret-store-lock.ts";
import { isSecretStoreWait } from "../secrets/store-errors.ts";
import type { StartGate } from "../start-gate.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";
import type { SetupCompletion } from "./setup-completion.ts";

/** Decides the first screen of the main window. It may start the HQ, and never fails. */
export async function resolveSetupStatus(deps: {
  readonly recovery: Pick<SecretStoreRecovery, "status">;
  readonly secretStore: Pick<SecretStoreLock, "reason">;
  readonly gate: Pick<StartGate, "blocked">;
  readonly completion: SetupCompletion;
  /** Whether the HQ in use is this computer's. */
  readonly isActive: () => Promise<boolean>;
  /** The active HQ, started when it is this computer's. */
  readonly hq: () => Promise<CredentialReader & Pick<GatewayManagementClient, "health">>;
}): Promise<SetupStatus> {
  const { secretStore, gate, completion } = deps;
  const unlock = await deps.recovery.status();
  if (unlock) return { state: "store-locked", ...unlock };
  if (secretStore.reason) return { state: "store-locked", reason: secretStore.reason };
  const isConfigured = await completion.isConfigured();
  // An HQ on another computer can be used whatever is wrong on this one.
  const isLocal = await deps.isActive();
  if (gate.blocked !== null && (!isConfigured || isLocal)) {
    return { state: "gateway-failed", error: gate.blocked };
  }
  if (!isConfigured) return { state: "needs-setup" };
  try {
    const hq = await deps.hq();
    // This computer's has proven itself. Should it end at this very moment, it comes back by itself.
    if (!isLocal) await hq.health(PATIENTLY);
    if (await completion.isCompleted()) return { state: "ready" };
    if (!(await readHasAiProviderCredential(hq))) return { state: "needs-setup" };
    await completion.mark();
    return { state: "ready" };
  } catch (error) {
    const reason = secretStoreLockReason(error);
    if (reason) return { state: "store-locked", reason };
    if (isSecretStoreWait(error)) return { state: "waiting-secure-storage" };
    const { message, kind } = describeHqStartError(error);
    return { state: "gateway-failed", error: message, kind, isRemote: !isLocal };
  }
}
