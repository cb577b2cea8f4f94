/**
 * Lets the authentication SDK, which always calls https, speak to an account service on this
 * computer. Call it before the SDK's provider is mounted.
 */
export function allowLoopbackAccountService(publishableKey: string): void {
  if (!isLoopbackKey(publishableKey)) return;
  Object.assign(window, {
    __internal_onBeforeRequest: async ({ url }: { url?: URL }) => {
      if (url) url.protocol = "http:";
    },
  });
}

/** The key holds the service's host, in base64 and ended by "$". */
function isLoopbackKey(publishableKey: string): boolean {
  const host = atob(publishableKey.split("_")[2] ?? "");
  return /^127\.0\.0\.1:\d+\$$/.test(host);
}
