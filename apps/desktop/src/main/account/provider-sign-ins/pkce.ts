import { createHash, randomBytes } from "node:crypto";

export interface PkcePair {
  readonly verifier: string;
  readonly challenge: string;
}

/** Only who holds the verifier can redeem the code of a sign-in that named its challenge. */
export function createPkcePair(): PkcePair {
  const verifier = randomBytes(32).toString("base64url");
  return { verifier, challenge: s256Challenge(verifier) };
}

const s256Challenge = (verifier: string): string =>
  createHash("sha256").update(verifier).digest("base64url");

export const createState = (): string => randomBytes(16).toString("hex");

/** An address whose query holds the values in the given order. */
export const withQuery = (address: string, query: Readonly<Record<string, string>>): string =>
  `${address}?${new URLSearchParams(query)}`;
