/**
 * Lets the authentication SDK speak to an account service on this computer. The SDK always calls
 * https, and waits for a script with its own screens, which only the hosted service serves. A key
 * of the hosted service changes nothing while there is a network. Call it before the SDK's provider is mounted.
 */
export function allowLoopbackAccountService(publishableKey: string): void {
  const isLoopback = isLoopbackKey(publishableKey);
  // Offline that script fails for good, and the SDK would never load.
  if (isLoopback || !navigator.onLine) Object.assign(window, { __internal_ClerkUICtor: NoScreens });
  if (!isLoopback) return;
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

class NoScreens {
  ensureMounted(): Promise<this> {
    return Promise.resolve(this);
  }
  updateProps(): void {}
}
