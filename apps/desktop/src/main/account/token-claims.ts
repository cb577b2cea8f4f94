import { isRecord, parseJson } from "../../shared/records.ts";

/** What a bearer says of itself; nothing for a text that isn't one. */
export function tokenClaims(token: string): Readonly<Record<string, unknown>> {
  const payload = Buffer.from(token.split(".")[1] ?? "", "base64url").toString("utf8");
  const claims = parseJson(payload);
  return isRecord(claims) ? claims : {};
}

/** The same for every bearer of one session in one organisation, each of which lives a minute. */
export function tokenSession(token: string): string {
  const { sid, org_id: organization } = tokenClaims(token);
  return typeof sid === "string" ? JSON.stringify([sid, organization ?? null]) : token;
}
