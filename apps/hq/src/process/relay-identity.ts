import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { HqIdentity } from "../../../desktop/src/main/hq-connection/management-client.ts";

/** An Ed25519 key that names this HQ towards a relay; its private half stays in the folder. */
export function openIdentity(dataDir: string, gatewayId: string | null): HqIdentity {
  const path = join(dataDir, "relay-gateway-key");
  if (!existsSync(path)) {
    const { privateKey } = generateKeyPairSync("ed25519");
    writeFileSync(path, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600 });
  }
  const publicKey = createPublicKey(createPrivateKey(readFileSync(path)));
  const { x = "" } = publicKey.export({ format: "jwk" });
  return {
    gatewayId: gatewayId ?? createHash("sha256").update(x).digest("hex").slice(0, 16),
    publicKey: Buffer.from(x, "base64url").toString("base64"),
  };
}
