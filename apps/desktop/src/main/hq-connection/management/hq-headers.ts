type Headers = Readonly<Record<string, string>>;

/**
 * Fails when an HQ of this computer has ended: any other account may listen at its ports then. Runs
 * before each request and socket that carries a key.
 */
export type AssertHqThere = () => Promise<void>;

/** What a request to an HQ's management interface takes. */
export interface ManagementAccess {
  readonly managementBaseUrl: string;
  readonly managementToken: string;
  readonly headers: Headers;
}

/** The headers of a request to the HQ; `extra` holds the relay's credential and the capabilities. */
export const hqHeaders = (token: string, extra: Headers): Headers =>
  sendable({ ...extra, Authorization: `Bearer ${token}` });

/** `fetch` would repeat a value that it can't send in its error text, and these are secrets. */
export function sendable(headers: Headers): Headers {
  if (Object.values(headers).every((value) => /^[\x20-\x7e]*$/.test(value))) return headers;
  throw new Error("The HQ key holds a character that can't be sent");
}
