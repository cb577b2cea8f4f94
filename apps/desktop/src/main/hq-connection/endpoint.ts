import type { ChatConnection } from "./chat-socket.ts";

/** How to reach one HQ: both of its addresses, with what each request and socket has to carry. */
export interface GatewayEndpoint {
  readonly mode: "local" | "remote";
  /** Both addresses end without a slash. */
  readonly managementBaseUrl: string;
  readonly chatBaseUrl: string;
  readonly managementToken: string;
  readonly chatToken: string;
  readonly headers: Readonly<Record<string, string>>;
  /** What the application announces to this HQ. */
  readonly capabilities: readonly string[];
}

export const chatConnection = (endpoint: GatewayEndpoint): ChatConnection => ({
  url: `${endpoint.chatBaseUrl}/ws/chat?token=${encodeURIComponent(endpoint.chatToken)}`,
  headers: endpoint.headers,
  capabilities: endpoint.capabilities,
});
