import type { GatewayConnectionProfile, GatewayConnectionStatus } from "../../../shared/hq.ts";
import { HqUnreachableError } from "../../lib/failures.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { GatewayManagementClient, PATIENTLY } from "../management/gateway-management-client.ts";
import { isKeychainRefusal } from "../management/told-failure.ts";
import {
  capabilityHeaders,
  type GatewayEndpoint,
  type LocalHqPorts,
  localEndpointFromState,
  type RemoteGatewaySecrets,
  remoteEndpoint,
} from "./endpoint.ts";
import { classifyConversationGatewayFailure, verifyConversationGateway } from "./hq-check.ts";
import { isSamePlace, otherHqInUse } from "./hq-switch.ts";

/** The HQ of this computer, as its supervisor offers it. */
export interface LocalHq {
  /** Where it listens; none unless its own process is there. */
  ports(): Promise<LocalHqPorts | null>;
  managementToken(): Promise<string | null>;
  chatToken(): Promise<string | null>;
  /** Starts or adopts it, unless a start has just failed; fails with the reason when it may not start. */
  client(): Promise<GatewayManagementClient>;
}

export type ActiveHq = ReturnType<typeof createActiveHq>;

/** Which HQ the application talks to: its own or a remote one, read anew for every call. */
export function createActiveHq(deps: {
  local: LocalHq;
  settings: Pick<SettingsStore, "get">;
  remoteSecrets(profile: GatewayConnectionProfile): Promise<RemoteGatewaySecrets | undefined>;
}) {
  const { local } = deps;

  const profile = async (): Promise<GatewayConnectionProfile> =>
    (await deps.settings.get()).gatewayConnection ?? { mode: "local" };

  /** The HQ elsewhere from whose keys the keychain kept orvanta. Only the pages ask for them again. */
  let refused: { readonly hq: GatewayConnectionProfile; readonly error: unknown } | undefined;

  async function remoteSecrets(hq: GatewayConnectionProfile) {
    try {
      const secrets = await deps.remoteSecrets(hq);
      refused = undefined;
      return secrets;
    } catch (error) {
      if (isKeychainRefusal(error)) refused = { hq, error };
      throw error;
    }
  }

  /** None for a local profile. While the keychain takes its time, the user may choose another HQ. */
  async function remote(isForPage = false): Promise<GatewayEndpoint | null> {
    while (true) {
      const active = await profile();
      if (active.mode === "local") return null;
      if (!isForPage && refused && isSamePlace(active, refused.hq)) throw refused.error;
      const endpoint = remoteEndpoint(active, await remoteSecrets(active));
      if (isSamePlace(active, await profile())) return endpoint;
    }
  }

  /**
   * For the pages. A request may wait for a keychain that asks the user, who may change to another
   * HQ meanwhile: that one must not get a key that the old one holds.
   */
  async function remoteUnlessSwitched(): Promise<GatewayEndpoint | null> {
    const asked = await profile();
    const endpoint = await remote(true);
    if (!isSamePlace(asked, await profile())) throw otherHqInUse();
    return endpoint;
  }

  async function localEndpoint(): Promise<GatewayEndpoint | null> {
    const ports = await local.ports();
    if (!ports) return null;
    const management = await local.managementToken();
    const chat = await local.chatToken();
    if (!management || !chat) return null;
    const { capabilities } = await profile();
    return localEndpointFromState(ports, { management, chat }, capabilities, async () => {
      const now = await local.ports();
      if (now?.managementPort !== ports.managementPort || now.channelPort !== ports.channelPort) {
        throw new HqUnreachableError();
      }
    });
  }

  const endpoint = async () => (await remote()) ?? localEndpoint();

  async function runningClient(): Promise<GatewayManagementClient | null> {
    const running = await endpoint();
    return running && clientFor(running);
  }

  async function readStatus(): Promise<GatewayConnectionStatus> {
    // A locked keychain must not hide what the HQ of this computer can do.
    const active = await profile();
    const hasRemoteSecrets = await remoteSecrets(active).then(Boolean, () => false);
    const status = { profile: active, hasRemoteSecrets };
    try {
      const client = await runningClient();
      if (!client) return { ...status, health: "unknown" };
      await verifyConversationGateway(client);
      return { ...status, health: "healthy" };
    } catch (error) {
      return { ...status, health: "unhealthy", issue: classifyConversationGatewayFailure(error) };
    }
  }

  return {
    profile,
    /** Starts nothing; none when no HQ runs. */
    runningClient,

    /** None while no HQ runs here; fails when what is stored of a remote one is incomplete. */
    endpoint,

    /** Starts the local HQ when that is the active one. */
    async client() {
      const elsewhere = await remoteUnlessSwitched();
      if (elsewhere) return clientFor(elsewhere);
      const client = await local.client();
      return client.withHeaders(capabilityHeaders((await profile()).capabilities));
    },

    async connectionStatus() {
      while (true) {
        const status = await readStatus();
        // The HQ may have taken its time, and the user may have chosen another one meanwhile.
        if (isSamePlace(status.profile, await profile())) return status;
      }
    },
  };
}

export const clientFor = (endpoint: GatewayEndpoint): GatewayManagementClient =>
  new GatewayManagementClient(endpoint.managementBaseUrl, endpoint.managementToken, {
    ...endpoint,
    ...(endpoint.mode === "remote" && { leastPatienceMs: PATIENTLY.timeoutMs }),
  });
