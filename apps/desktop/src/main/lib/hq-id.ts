/*
 * Makes and checks HQ ids, which are random UUIDs in lowercase.
 */
import { randomUUID } from "node:crypto";

/**
 * The fixed 4 is the UUID's version, and [89ab] its variant. Uppercase digits don't match.
 */
const HQ_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export const isHqId = (text: string): boolean => HQ_ID_PATTERN.test(text);

export const newHqId = (): string => randomUUID();

export class InvalidHqIdError extends Error {
  override readonly name = "InvalidHqIdError";

  constructor(id: string) {
    super(`"${id}" is not a valid HQ id (lowercase UUID v4)`);
  }
}
