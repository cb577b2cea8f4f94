const KEYCHAIN_SERVICE = "zelk-kelmora";

/** Every secret of the application is an account of this one service. */
export function resolveKeychainService(env = process.env): string {
  const name = env.KM_KEYCHAIN_SERVICE?.trim() || KEYCHAIN_SERVICE;
  if (!/^[A-Za-z0-9._-]+$/.test(name)) {
    throw new Error('KM_KEYCHAIN_SERVICE may contain only letters, digits, ".", "_" and "-"');
  }
  return name;
}
