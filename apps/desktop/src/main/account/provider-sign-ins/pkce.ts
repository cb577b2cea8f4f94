import { createHash, randomBytes } from "node:crypto";

/** Only who holds the verifier can redeem the code of a sign-in that named its challenge. */
export function createPkcePair() {
  const verifier = randomBytes(32).toString("base64url");
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  return { verifier, challenge };
}

export const createState = (): string => randomBytes(16).toString("hex");

/** An address whose query holds the values in the given order. */
export const withQuery = (address: string, query: Readonly<Record<string, string>>): string =>
  `${address}?${new URLSearchParams(query)}`;
