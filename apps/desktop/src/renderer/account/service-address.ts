/** The account service's key holds its host, in base64 and ended by "$". */
export function accountServiceAddress(publishableKey: string): string {
  const host = atob(publishableKey.split("_")[2] ?? "").replace(/\$$/, "");
  // A service on this computer doesn't speak https.
  return `${/^127\.0\.0\.1:\d+$/.test(host) ? "http" : "https"}://${host}`;
}
