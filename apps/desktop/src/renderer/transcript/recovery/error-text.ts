import { isRecord, parseJson } from "../../../shared/records.ts";

const MAX_DETAIL = 240;

/** The first that fits counts. */
const CATEGORY_BY_TEXT: readonly (readonly [category: string, pattern: RegExp])[] = [
  [
    "client_outdated",
    /claude_code_version_too_old|claude code [\d.]+ does not support this model|version [\d.]+ or newer is required/,
  ],
  ["oauth_revoked", /oauth[^.]*\brevoked\b|token has been revoked/],
  ["oauth_expired", /oauth[^.]*\bexpired\b|token has expired/],
  ["invalid_key", /invalid x-api-key|invalid api key|incorrect api key/],
  ["missing_credential", /^no api key for /],
  ["quota", /quota|billing|credit balance/],
  ["rate_limit", /rate[ _-]?limit|too many requests/],
  ["network", /fetch failed|econnrefused|enotfound|etimedout|network error/],
  ["run_refused", /^cannot start run '[^']*' while the prior run is /],
];

/** The HQ's word holds. Older HQs send none, and don't know an outdated client when they see one. */
export function cardCategory(sent: string | undefined, errorText: string): string {
  const read = legacyFailureCategory(errorText);
  return sent === undefined || (sent === "unknown" && read === "client_outdated") ? read : sent;
}

/** What the provider itself said, on one line. */
export function providerErrorDetail(errorText: string): string | null {
  const text = errorText.trim();
  const body = text.includes("{") ? parseJson(text.slice(text.indexOf("{"))) : undefined;
  const detail = isRecord(body) ? messageIn(body) : text.replace(/^\d{3}\s+/, "");
  return detail?.replace(/\s+/g, " ").trim().slice(0, MAX_DETAIL) || null;
}

function legacyFailureCategory(errorText: string): string {
  const text = errorText.trim().toLowerCase();
  return CATEGORY_BY_TEXT.find(([, pattern]) => pattern.test(text))?.[0] ?? "unknown";
}

const messageIn = ({ error, message }: Record<string, unknown>): string | undefined =>
  [isRecord(error) ? error.message : error, message].find((said) => typeof said === "string");
