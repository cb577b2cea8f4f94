import type { GatewayConnectionProfile, GatewayRelayInput } from "../../shared/hq.ts";
import {
  type RemoteGatewaySecrets,
  websocketBaseFromHttpBase,
  withoutSlashes,
} from "../hq-connection/active-hq/endpoint.ts";

/** All that it takes to work with an HQ somewhere else. */
export interface RemoteHq {
  readonly profile: GatewayConnectionProfile;
  readonly secrets: RemoteGatewaySecrets;
}

export interface RelayedUrls {
  readonly managementBaseUrl: string;
  readonly chatBaseUrl: string;
}

const HTTP = ["http:", "https:"];
const HTTP_OR_WS = [...HTTP, "ws:", "wss:"];
const DNS_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;

/** What the user typed, checked and trimmed; fails with the sentence to show. */
export function normalizeGatewayRelayInput(input: GatewayRelayInput): RemoteHq {
  const managementBaseUrl = required(
    "Management URL",
    withoutSlashes(input.managementBaseUrl.trim()),
  );
  if (!isBaseUrl(managementBaseUrl, HTTP)) throw new Error("Management URL is invalid");
  const managementToken = required("Management token", input.managementToken.trim());
  const chatToken = required("Chat token", input.chatToken.trim());
  const chatBaseUrl = withoutSlashes(
    input.chatBaseUrl?.trim() || websocketBaseFromHttpBase(managementBaseUrl),
  );
  if (!isBaseUrl(chatBaseUrl, HTTP_OR_WS)) throw new Error("Chat URL is invalid");

  const name = input.name?.trim();
  const relayCredential = input.relayCredential?.trim();
  return {
    profile: {
      mode: "relay",
      ...(name && { name }),
      managementBaseUrl,
      chatBaseUrl,
      updatedAt: new Date().toISOString(),
    },
    secrets: { managementToken, chatToken, ...(relayCredential && { relayCredential }) },
  };
}

/** A relay offers each of its HQs under a sub-domain of its own. */
export function deriveRelayConnectionUrls(relayUrl: string, gatewayId: string): RelayedUrls {
  const relay = URL.parse(relayUrl);
  if (!relay) throw new Error("Relay URL must be an absolute ws(s) or http(s) URL");
  if (!HTTP_OR_WS.includes(relay.protocol)) {
    throw new Error("Relay URL must use ws, wss, http, or https");
  }
  if (!isBaseUrl(relayUrl, HTTP_OR_WS)) {
    throw new Error("Relay URL must not hold a user, password, query or fragment");
  }
  if (!DNS_LABEL.test(gatewayId)) throw new Error("HQ id must be a DNS-safe label");
  const host = `${gatewayId}.${relay.host}`;
  if (!URL.canParse(`http://${host}`)) {
    throw new Error("Relay URL must have a host name, not an IP address");
  }
  const secure = relay.protocol === "wss:" || relay.protocol === "https:" ? "s" : "";
  return { managementBaseUrl: `http${secure}://${host}`, chatBaseUrl: `ws${secure}://${host}` };
}

export function required(what: string, value: string): string {
  if (!value) throw new Error(`${what} is required`);
  return value;
}

/** Routes are appended to it, and it is stored and shown in the clear. */
function isBaseUrl(text: string, schemes: readonly string[]): boolean {
  const url = URL.parse(text);
  if (!url || /[?#\p{Cc}]/u.test(text)) return false;
  return schemes.includes(url.protocol) && !url.username && !url.password;
}
