/*
 * Writes and reads the small JSON text that ties a store to its enclave key. Both directions share
 * `digest`, which covers kind, label and point, so a changed field is noticed before the enclave
 * is asked. Each failed check throws `damaged` with its own detail.
 */
import { createHash } from "node:crypto";
import { isRecord, parseJson } from "../../../../shared/records.ts";
import { damaged } from "../store-errors.ts";
import { isValidPoint } from "./curve.ts";

const KIND = "orvanta-enclave-p256";

/** Names the enclave's key and pins its public point. */
export interface KeyRecord {
  readonly label: string;
  readonly point: Uint8Array;
}

export function formatKeyRecord(key: KeyRecord): string {
  const publicKey = Buffer.from(key.point).toString("base64");
  const record = { version: 1, kind: KIND, keyLabel: key.label, publicKey, sha256: digest(key) };
  return `${JSON.stringify(record, null, 2)}\n`;
}

export function parseKeyRecord(text: string): KeyRecord {
  const record = parseJson(text);
  if (!isRecord(record)) throw damaged("key_format");
  const { keyLabel: label, publicKey } = record;
  if (record.version !== 1) throw damaged("key_version");
  if (record.kind !== KIND) throw damaged("key_kind");
  if (typeof label !== "string" || !/^[\w.-]{1,128}$/.test(label)) throw damaged("key_label");
  const point = Buffer.from(String(publicKey), "base64");
  // Buffer skips characters that aren't base64, so only an exact round trip proves the text was
  // well formed. A missing publicKey fails here too.
  if (point.toString("base64") !== publicKey) throw damaged("key_format");
  if (record.sha256 !== digest({ label, point })) throw damaged("key_hash");
  if (!isValidPoint(point)) throw damaged("key_point");
  return { label, point };
}

/**
 * The label pattern allows no \0, so the separators keep label and point from running into each
 * other.
 */
const digest = ({ label, point }: KeyRecord): string =>
  createHash("sha256").update(`${KIND}\0${label}\0`).update(point).digest("hex");
