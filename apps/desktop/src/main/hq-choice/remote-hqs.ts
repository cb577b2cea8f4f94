import { createHash } from "node:crypto";
import { mkdir, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { connectionProfile, type GatewayConnectionProfile } from "../../shared/hq.ts";
import { readAs } from "../../shared/reader.ts";
import { parseJson } from "../../shared/records.ts";
import type { RemoteGatewaySecrets } from "../hq-connection/active-hq/endpoint.ts";
import type { KeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";
import { replaceFile } from "../lib/atomic-file.ts";
import type { RemoteHq } from "./relay-input.ts";

export type RemoteHqs = ReturnType<typeof createRemoteHqs>;

/**
 * The HQs on other computers that were used from this one: each address has a file, and its tokens
 * lie in the keychain. So the user can come back to them, also to one that the application
 * installed, whose tokens nobody has seen.
 */
export function createRemoteHqs(deps: {
  /** Lies beside the HQs of this computer: the application's own folder may be cleared away. */
  readonly folder: string;
  readonly keychain: Pick<KeychainStore, "getRemoteGatewaySecrets" | "setRemoteGatewaySecrets">;
}) {
  const { folder, keychain } = deps;

  /** The newest first. */
  async function list(): Promise<GatewayConnectionProfile[]> {
    const names = await readdir(folder).catch(() => []);
    const read = async (name: string) => {
      const text = await readFile(join(folder, name), "utf8").catch(() => null);
      return readAs(name, parseJson(text), connectionProfile);
    };
    const found = await Promise.all(names.filter((name) => name.endsWith(".json")).map(read));
    return found
      .flatMap((profile) => (profile?.managementBaseUrl && profile.keysId ? profile : []))
      .sort((a, b) => (b.updatedAt ?? "").localeCompare(a.updatedAt ?? ""));
  }

  /** The given HQ's tokens. With this computer's HQ, those of the remote one that was kept last. */
  async function secrets(
    profile: GatewayConnectionProfile,
  ): Promise<RemoteGatewaySecrets | undefined> {
    const hq = profile.mode === "local" ? (await list())[0] : profile;
    // A locked KeePassXC asks for its password even to look for what isn't there.
    return hq && keychain.getRemoteGatewaySecrets(hq.keysId ?? "");
  }

  /** Answers with the profile under which its tokens are found. */
  async function keep({ profile, secrets }: RemoteHq): Promise<GatewayConnectionProfile> {
    // Tokens are named after their address, so even a crash halfway sends none to another one.
    const address = createHash("sha256").update(profile.managementBaseUrl ?? "");
    const keysId = address.digest("hex").slice(0, 16);
    const kept = { ...profile, keysId };
    await keychain.setRemoteGatewaySecrets(keysId, secrets);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const text = JSON.stringify(kept, null, 2);
    await replaceFile(join(folder, `${keysId}.json`), text, { mode: 0o600 });
    return kept;
  }

  return {
    list,
    keep,
    secrets,
    /**
     * For an HQ that an older version connected: its address would be lost with the change to another
     * one. Never fails, so that it can't keep the user from changing.
     */
    async keepOlder(profile: GatewayConnectionProfile): Promise<void> {
      if (profile.mode === "local" || profile.keysId) return;
      try {
        const known = await secrets(profile);
        if (known) await keep({ profile, secrets: known });
      } catch (error) {
        console.warn("[hq] could not keep the way back to an HQ:", error);
      }
    },
  };
}
