/** What must not reach the HQ: bearers, and everything that changes what its runtime runs. */
const HQ_ENV_DENIED = new Set([
  "ORVANTA_HQ_TOKEN",
  "ORVANTA_HQ_CHAT_TOKEN",
  "ORVANTA_HQ_RELAY_TOKEN",
  "NODE_OPTIONS",
  "NODE_PATH",
  "NODE_REPL_EXTERNAL_MODULE",
  "NODE_EXTRA_CA_CERTS",
  "NODE_TLS_REJECT_UNAUTHORIZED",
  "NODE_COMPILE_CACHE",
  "ELECTRON_RUN_AS_NODE",
  "OPENSSL_CONF",
  "OPENSSL_MODULES",
  "OPENSSL_ENGINES",
]);

/** Windows knows a variable by its name in any case. */
export function hqChildEnv(env: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv {
  const known = (name: string) => (platform === "win32" ? name.toUpperCase() : name);
  return Object.fromEntries(
    Object.entries(env).filter(
      ([name]) => !HQ_ENV_DENIED.has(known(name)) && !name.startsWith("DYLD_"),
    ),
  );
}
