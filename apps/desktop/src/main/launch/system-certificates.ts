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
