/** The names under which the keychain holds each secret; those of an HQ end with its id. */
export const ACCOUNTS = {
  managementToken: "gateway-management-token",
  chatToken: "gateway-chat-token",
  issuedId: "issued-gateway-id",
  issuedSubdomain: "issued-gateway-subdomain",
  issuedHost: "issued-gateway-host",
  issuedDialToken: "issued-gateway-dial-token",
  remoteManagementToken: "remote-gateway-management-token",
  remoteChatToken: "remote-gateway-chat-token",
  remoteRelayCredential: "remote-gateway-relay-credential",
} as const;

/** Without an HQ id: the account in which older versions kept the secret of their only HQ. */
export const hqAccount = (base: string, hqId: string): string => (hqId ? `${base}:${hqId}` : base);

/** All three exist exactly when the HQ has an issued identity. */
export const issuedGatewayProbeAccounts = (hqId: string): string[] =>
  [ACCOUNTS.issuedId, ACCOUNTS.issuedSubdomain, ACCOUNTS.issuedHost].map((base) =>
    hqAccount(base, hqId),
  );

const KEYCHAIN_SERVICE = "zelk-kelmora";

/** Every secret of the application is an account of this one service. */
export function resolveKeychainService(env = process.env): string {
  const name = env.KM_KEYCHAIN_SERVICE?.trim() || KEYCHAIN_SERVICE;
  if (!/^[A-Za-z0-9._-]+$/.test(name)) {
    throw new Error('KM_KEYCHAIN_SERVICE may contain only letters, digits, ".", "_" and "-"');
  }
  return name;
}
