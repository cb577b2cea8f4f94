import { createHmac, timingSafeEqual } from "node:crypto";

export interface SessionClaims {
  /** The user. */
  readonly sub: string;
  /** The session. */
  readonly sid: string;
  readonly org_id?: string;
  /** Without an organisation nobody counts as signed in yet. */
  readonly sts?: "pending";
  readonly iat: number;
  readonly exp: number;
}

const lifetimeSeconds = 60;

export interface SessionTokens {
  issue(session: { id: string; userId: string; organizationId: string | null }): string;
  /** The claims of a token that was issued here and is still good. */
  read(token: string): SessionClaims | null;
}

export function createSessionTokens(signingKey: string, now: () => number): SessionTokens {
  const sign = (text: string) => createHmac("sha256", signingKey).update(text).digest();
  const seconds = () => Math.floor(now() / 1000);

  return {
    issue: (session) => {
      const claims: SessionClaims = {
        sub: session.userId,
        sid: session.id,
        ...(session.organizationId === null
          ? { sts: "pending" }
          : { org_id: session.organizationId }),
        iat: seconds(),
        exp: seconds() + lifetimeSeconds,
      };
      const text = `${encode({ alg: "HS256", typ: "JWT" })}.${encode(claims)}`;
      return `${text}.${sign(text).toString("base64url")}`;
    },
    read: (token) => {
      const [header = "", payload = "", signature = ""] = token.split(".");
      const given = Buffer.from(signature, "base64url");
      const expected = sign(`${header}.${payload}`);
      if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
      const claims: SessionClaims = JSON.parse(Buffer.from(payload, "base64url").toString("utf8"));
      return claims.exp > seconds() ? claims : null;
    },
  };
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString("base64url");
}
