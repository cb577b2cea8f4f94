/** Where the hosted services of this product live. A build for other hosts changes this file. */
export const HOSTED_SERVICES = {
  /** Error reports may name it and its sub-domains, and no other host. */
  domain: "orvanta.example",
  controlPlane: {
    production: "https://control.orvanta.example",
    staging: "https://control.staging.orvanta.example",
    /** `tools/cloud` on its usual port. */
    development: "http://127.0.0.1:4711",
  },
  accountHost: "accounts.orvanta.example",
  /** Registered HQs are reached under its sub-domains. */
  relayDomain: "relay.orvanta.example",
} as const;
