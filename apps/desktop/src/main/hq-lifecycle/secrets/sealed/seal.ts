// A sealed file: magic (4 bytes), version (1), key id (8), salt (32), nonce (12), the secrets under
// AES-256-GCM, tag (16). The header is authenticated with them.
import { createCipheriv, createDecipheriv, createHash, hkdfSync, randomBytes } from "node:crypto";
import { parseJson } from "../../../../shared/records.ts";
import { isSecrets, type Secrets } from "../secret-file.ts";
import { damaged } from "../store-errors.ts";

const MAGIC = Buffer.from("ORVS");
const FORMAT_VERSION = 2;
const KEY_LABEL = Buffer.from("orvanta desktop secret store v2");
const AT = { version: 4, keyId: 5, salt: 13, nonce: 45, ciphertext: 57 };
const TAG_BYTES = 16;

export interface SealingKey {
  /** The public point of the enclave's key. */
  readonly point: Uint8Array;
  /** What that key shares with the fixed peer point. */
  readonly staticKey: Uint8Array;
}

export function seal(secrets: Secrets, key: SealingKey): Buffer {
  const [salt, nonce] = [randomBytes(32), randomBytes(12)];
  const header = Buffer.concat([MAGIC, Buffer.of(FORMAT_VERSION), keyId(key.point), salt, nonce]);
  return withFileKey(key, salt, (fileKey) => {
    const cipher = createCipheriv("aes-256-gcm", fileKey, nonce).setAAD(header);
    const ciphertext = [cipher.update(JSON.stringify(secrets), "utf8"), cipher.final()];
    return Buffer.concat([header, ...ciphertext, cipher.getAuthTag()]);
  });
}

/** What can be told without the enclave. */
export function checkHeader(file: Buffer, point: Uint8Array): void {
  if (file.length < AT.ciphertext + TAG_BYTES) throw damaged("short_file");
  if (!file.subarray(0, AT.version).equals(MAGIC)) throw damaged("magic");
  if (file[AT.version] !== FORMAT_VERSION) throw damaged("version");
  if (!file.subarray(AT.keyId, AT.salt).equals(keyId(point))) throw damaged("key_id");
}

export function unseal(file: Buffer, key: SealingKey): Secrets {
  const text = withFileKey(key, file.subarray(AT.salt, AT.nonce), (fileKey) => {
    const decipher = createDecipheriv(
      "aes-256-gcm",
      fileKey,
      file.subarray(AT.nonce, AT.ciphertext),
    )
      .setAAD(file.subarray(0, AT.ciphertext))
      .setAuthTag(file.subarray(-TAG_BYTES));
    try {
      const ciphertext = file.subarray(AT.ciphertext, -TAG_BYTES);
      return Buffer.concat([decipher.update(ciphertext), decipher.final()]).toString("utf8");
    } catch {
      throw damaged("auth_tag");
    }
  });
  const secrets = parseJson(text);
  if (!isSecrets(secrets)) throw damaged("plaintext");
  return secrets;
}

const keyId = (point: Uint8Array) => createHash("sha256").update(point).digest().subarray(0, 8);

/** Each write has a salt, and so a key, of its own. */
function withFileKey<T>(key: SealingKey, salt: Buffer, use: (fileKey: Buffer) => T): T {
  const info = Buffer.concat([KEY_LABEL, key.point]);
  const fileKey = Buffer.from(hkdfSync("sha256", key.staticKey, salt, info, 32));
  try {
    return use(fileKey);
  } finally {
    fileKey.fill(0);
  }
}
