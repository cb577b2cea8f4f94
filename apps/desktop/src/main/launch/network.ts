/**
 * Adds the certificate authorities that the system trusts (a company's proxy, for instance). Linux
 * keeps the built-in list.
 */
export function trustSystemCertificates(): void {
  const { platform } = process;
  if (platform !== "darwin" && platform !== "win32") return;
  // No start on Linux waits until it is loaded.
  const tls = process.getBuiltinModule("node:tls");
  try {
    tls.setDefaultCACertificates([
      ...tls.getCACertificates("bundled"),
      ...tls.getCACertificates("system"),
    ]);
  } catch {
    // The built-in list stays in force.
  }
}

/**
 * Where Node goes through the user's proxy, this computer's own HQ would be looked for there too.
 * The HQ inherits the variables.
 */
export function askDirectlyHere(env: NodeJS.ProcessEnv): void {
  if (env.NODE_USE_ENV_PROXY !== "1") return;
  const { NO_PROXY = "", no_proxy = NO_PROXY } = env;
  const direct = [no_proxy, "127.0.0.1", "localhost"].filter(Boolean).join(",");
  Object.assign(env, { NO_PROXY: direct, no_proxy: direct });
  // Node has read them by now. Before 24.14 it can't read them again.
  process.getBuiltinModule("node:http").setGlobalProxyFromEnv?.();
}
