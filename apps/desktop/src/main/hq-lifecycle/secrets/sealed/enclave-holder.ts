import { inTime } from "../../../../shared/in-time.ts";
import { errorCode } from "../../../lib/files.ts";

const ENCLAVE_HOLDER_TIMEOUT_MS = 8000;

/** Holds P-256 keys that never leave it. Points are uncompressed: 65 bytes. */
export interface EnclaveHolder {
  available(): Promise<boolean>;
  /** The new key's public point. */
  create(label: string): Promise<unknown>;
  /** Null when no key has the label. */
  publicKey(label: string): Promise<unknown>;
  /** The 32 bytes that the key shares with this point. */
  ecdh(label: string, peer: Uint8Array): Promise<unknown>;
}

/** The module that speaks to the Secure Enclave. None ships with the application. */
export interface EnclaveAddon {
  call(operation: keyof EnclaveHolder, label?: string, peer?: Uint8Array): Promise<unknown>;
  /** Breaks off a call that hangs. */
  terminate(): void;
}

const ADDON_CODES = ["bad_input", "not_found", "enclave_error"] as const;

class EnclaveHolderError extends Error {
  override readonly name = "EnclaveHolderError";
  readonly code: (typeof ADDON_CODES)[number] | "service_failed" | "unavailable" | "timeout";

  constructor(code: EnclaveHolderError["code"]) {
    super(`Enclave key service: ${code}`);
    this.code = code;
  }
}

/** Without the module it reports that this computer has no Secure Enclave. */
export function createEnclaveHolder(addon?: EnclaveAddon): EnclaveHolder {
  async function call(...args: Parameters<EnclaveAddon["call"]>): Promise<unknown> {
    if (!addon) throw new EnclaveHolderError("unavailable");
    const tooLate = new EnclaveHolderError("timeout");
    try {
      return await inTime(addon.call(...args), ENCLAVE_HOLDER_TIMEOUT_MS, tooLate);
    } catch (error) {
      if (error === tooLate) {
        addon.terminate();
        throw error;
      }
      const code = ADDON_CODES.find((known) => known === errorCode(error));
      throw new EnclaveHolderError(code ?? "service_failed");
    }
  }

  return {
    available: async () => addon !== undefined && (await call("available")) === true,
    create: (label) => call("create", label),
    publicKey: (label) =>
      call("publicKey", label).catch((error: unknown) => {
        if (errorCode(error) === "not_found") return null;
        throw error;
      }),
    ecdh: (label, peer) => call("ecdh", label, peer),
  };
}
