/** What an HQ may offer beyond the first contract; a page hides what its HQ doesn't list. */
export const HQ_CAPABILITIES = [
  "chat-archive-v1",
  "cancel-step-v1",
  "images-10-v1",
  "accounts-v1",
  "long-horizon-v1",
] as const;

export type HqCapability = (typeof HQ_CAPABILITIES)[number];

export const MOBILE_CLIENT_CAPABILITIES_HEADER = "X-Orvanta-Capabilities";

/** The capabilities that both sides know: what the client may announce to this HQ. */
export function sharedCapabilities(advertised: readonly string[]): HqCapability[] {
  return HQ_CAPABILITIES.filter((capability) => advertised.includes(capability));
}
