import { createPrivateKey, createPublicKey, generateKeyPairSync, randomUUID } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { HqIdentity } from "@orvanta/desktop/shared/hq.ts";
import { replaceFile } from "../store/replace-file.ts";
import type { SettingsStore } from "../store/settings-store.ts";

/** The id and the Ed25519 key that name this HQ; the private half of the key stays in the folder. */
export function openIdentity(
  dataDir: string,
  settings: SettingsStore,
  givenId: string | null,
): HqIdentity {
  const path = join(dataDir, "relay-gateway-key");
  if (!existsSync(path)) {
    const { privateKey } = generateKeyPairSync("ed25519");
    replaceFile(path, String(privateKey.export({ type: "pkcs8", format: "pem" })), 0o600);
  }
  const { x = "" } = createPublicKey(createPrivateKey(readFileSync(path))).export({
    format: "jwk",
  });
  const gatewayId = givenId ?? settings.get<string | null>("gatewayId", null) ?? randomUUID();
  settings.set("gatewayId", gatewayId);
  return { gatewayId, publicKey: Buffer.from(x, "base64url").toString("base64") };
}
