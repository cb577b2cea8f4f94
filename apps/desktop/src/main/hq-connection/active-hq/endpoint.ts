import {
  MOBILE_CLIENT_CAPABILITIES_HEADER,
  sharedCapabilities,
} from "../../../shared/capabilities.ts";
import { type GatewayConnectionProfile, RELAY_CREDENTIAL_HEADER } from "../../../shared/hq.ts";
import type { AssertHqThere, ManagementAccess } from "../management/hq-fetch.ts";

/** How to reach one HQ: both of its addresses, with what each request and socket has to carry. */
export interface GatewayEndpoint extends ManagementAccess {
  readonly mode: "local" | "remote";
  /** Like the other address it ends without a slash. */
  readonly chatBaseUrl: string;
  readonly chatToken: string;
  /** What the application announces to this HQ, in every header and every hello. */
  readonly capabilities: readonly string[];
}

/** The keys of a remote HQ, kept in the keychain. */
export interface RemoteGatewaySecrets {
  readonly managementToken: string;
  readonly chatToken: string;
  readonly relayCredential?: string;
}

export interface LocalHqPorts {
  readonly managementPort: number;
  readonly channelPort: number;
}

export const localEndpointFromState = (
  ports: LocalHqPorts,
  tokens: { readonly management: string; readonly chat: string },
  hqCapabilities: readonly string[] | undefined,
  assertHqThere: AssertHqThere,
): GatewayEndpoint =>
  endpointWithCapabilities(
    {
      mode: "local",
      managementBaseUrl: `http://127.0.0.1:${ports.managementPort}`,
      chatBaseUrl: `ws://127.0.0.1:${ports.channelPort}`,
      managementToken: tokens.management,
      chatToken: tokens.chat,
      headers: {},
      assertHqThere,
    },
    hqCapabilities,
  );

/** What is stored here of a remote HQ isn't enough to ask it anything. */
export class RemoteHqIncompleteError extends Error {}

export function remoteEndpoint(
  profile: GatewayConnectionProfile,
  secrets: RemoteGatewaySecrets | undefined,
): GatewayEndpoint {
  if (!profile.managementBaseUrl) {
    throw new RemoteHqIncompleteError("Remote HQ profile is missing its management URL");
  }
  if (!secrets) {
    throw new RemoteHqIncompleteError("Remote HQ credentials are missing; reconnect the HQ");
  }
  const managementBaseUrl = withoutSlashes(profile.managementBaseUrl);
  const { relayCredential } = secrets;
  return endpointWithCapabilities(
    {
      mode: "remote",
      managementBaseUrl,
      chatBaseUrl: withoutSlashes(
        profile.chatBaseUrl || websocketBaseFromHttpBase(managementBaseUrl),
      ),
      managementToken: secrets.managementToken,
      chatToken: secrets.chatToken,
      headers: relayCredential ? { [RELAY_CREDENTIAL_HEADER]: relayCredential } : {},
    },
    profile.capabilities,
  );
}

/** The same HQ once it has said what it can do. */
export function endpointWithCapabilities(
  endpoint: Omit<GatewayEndpoint, "capabilities">,
  hqCapabilities: readonly string[] = [],
): GatewayEndpoint {
  const capabilities = sharedCapabilities(hqCapabilities);
  const { [MOBILE_CLIENT_CAPABILITIES_HEADER]: _earlier, ...headers } = endpoint.headers;
  return {
    ...endpoint,
    capabilities,
    headers: { ...headers, ...capabilityHeaders(hqCapabilities) },
  };
}

export function capabilityHeaders(hqCapabilities: readonly string[] = []): Record<string, string> {
  const capabilities = sharedCapabilities(hqCapabilities);
  return capabilities.length > 0
    ? { [MOBILE_CLIENT_CAPABILITIES_HEADER]: capabilities.join(",") }
    : {};
}

export const withoutSlashes = (url: string): string => url.replace(/\/+$/, "");

export function websocketBaseFromHttpBase(managementBaseUrl: string): string {
  const { protocol, host } = new URL(managementBaseUrl);
  return `${protocol === "https:" ? "wss:" : "ws:"}//${host}`;
}
