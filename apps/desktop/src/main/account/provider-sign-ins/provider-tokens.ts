import type { ProviderOAuthCredential } from "../../../shared/models.ts";
import { isNonemptyString, isRecord } from "../../../shared/records.ts";

/** How long a provider may take to exchange a code for its tokens. */
export const EXCHANGE_WAIT_MS = 30_000;

export type ProviderOAuthTokens = Pick<ProviderOAuthCredential, "access" | "refresh" | "expires">;

/** Nothing where one is missing. `lifetime` is for a provider that needn't name it, in seconds. */
export async function readTokens(
  answer: Response,
  lifetime?: number,
): Promise<ProviderOAuthTokens | null> {
  // The failure to read it would quote it, with its tokens.
  const tokens: unknown = await answer.json().catch(() => null);
  if (!isRecord(tokens)) return null;
  const { access_token: access, refresh_token: refresh, expires_in } = tokens;
  const seconds = typeof expires_in === "number" ? expires_in : lifetime;
  return isNonemptyString(access) && isNonemptyString(refresh) && seconds !== undefined
    ? { access, refresh, expires: Date.now() + seconds * 1000 }
    : null;
}
