import { randomBytes } from "node:crypto";

/** A new bearer. */
export const generateToken = (bytes = 32): string => randomBytes(bytes).toString("base64url");
