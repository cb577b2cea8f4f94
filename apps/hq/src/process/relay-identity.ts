import { createPrivateKey, createPublicKey, generateKeyPairSync } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { HqIdentity } from "@orvanta/desktop/shared/hq.ts";
import { replaceFile } from "../store/replace-file.ts";

/**
 * The Ed25519 key that names this HQ, and the id that an account has given it. The private half of
 * the key stays in the folder.
 */
export function openIdentity(dataDir: string, givenId: string | null): HqIdentity {
  const path = join(dataDir, "relay-gateway-key");
  if (!existsSync(path)) {
    const { privateKey } = generateKeyPairSync("ed25519");
    replaceFile(path, String(privateKey.export({ type: "pkcs8", format: "pem" })), 0o600);
  }
  const { x = "" } = createPublicKey(createPrivateKey(readFileSync(path))).export({
    format: "jwk",
  });
  return {
    gatewayId: givenId ?? undefined,
    publicKey: Buffer.from(x, "base64url").toString("base64"),
  };
}
