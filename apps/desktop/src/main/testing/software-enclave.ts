import { createECDH } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { EnclaveAddon } from "../hq-lifecycle/secrets/sealed/enclave-holder.ts";

/** Plays a Secure Enclave with a key file for each label. It is silent while "hold" lies there. */
export function softwareEnclave(dir: string): EnclaveAddon {
  let terminations = 0;
  return {
    async call(operation, label = "", peer = new Uint8Array()) {
      const before = terminations;
      while (existsSync(join(dir, "hold"))) {
        if (terminations !== before) throw new Error("terminated");
        await delay(20);
      }
      if (operation === "available") return true;

      const key = createECDH("prime256v1");
      const file = join(dir, label);
      if (operation === "create") {
        key.generateKeys();
        mkdirSync(dir, { recursive: true });
        writeFileSync(file, key.getPrivateKey());
      }
      if (!existsSync(file)) throw Object.assign(new Error("no such key"), { code: "not_found" });
      key.setPrivateKey(readFileSync(file));
      return operation === "ecdh" ? key.computeSecret(peer) : key.getPublicKey();
    },
    terminate() {
      terminations += 1;
    },
  };
}
