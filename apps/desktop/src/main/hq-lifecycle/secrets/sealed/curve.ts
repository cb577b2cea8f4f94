import { createHash, ECDH } from "node:crypto";

export function isValidPoint(value: unknown): value is Uint8Array {
  const isUncompressed = value instanceof Uint8Array && value.length === 65 && value[0] === 4;
  return isUncompressed && onCurve(value) !== null;
}

/**
 * The point with which the enclave's key agrees on the store's secret. With its private scalar,
 * that secret could be had from the public key record. So the point is a label hashed onto the
 * curve: nobody ever had its scalar. Stored files depend on the label.
 */
export const STATIC_PEER = hashToCurve("orvanta desktop secret store: peer point");

/** About every second number is the x of a point. */
function hashToCurve(label: string, attempt = 0): Buffer {
  const x = createHash("sha256").update(`${label}\0${attempt}`).digest();
  return onCurve(Buffer.concat([Buffer.of(2), x])) ?? hashToCurve(label, attempt + 1);
}

/** The point in its uncompressed form, when it lies on P-256. */
function onCurve(point: Uint8Array): Buffer | null {
  try {
    return Buffer.from(ECDH.convertKey(point, "prime256v1", undefined, undefined, "uncompressed"));
  } catch {
    return null;
  }
}
