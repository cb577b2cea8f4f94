import { join } from "node:path";
import { desktopDir, orvantaHome } from "../hq-lifecycle/data-home/paths.ts";
import { buildStore } from "../hq-lifecycle/secrets/build-store.ts";
import { createEnclaveHolder } from "../hq-lifecycle/secrets/sealed/enclave-holder.ts";
import { createSecretStoreLock } from "../hq-lifecycle/secrets/secret-store-lock.ts";
import { readSecretStoreFacts } from "../hq-lifecycle/secrets/store-facts.ts";
import { SECURE_STORE_DIR } from "../hq-lifecycle/secrets/store-files.ts";
import {
  chooseSecretStoreMode,
  type SecretStoreRequest,
} from "../hq-lifecycle/secrets/store-mode.ts";
import type { SettingsStore } from "../settings/settings-store.ts";

/** Decides once where the secrets of this run live. It reads none of them. */
export async function openSecretStore(request: SecretStoreRequest, settings: SettingsStore) {
  const storeDir = join(desktopDir(), SECURE_STORE_DIR);
  const choice = await chooseSecretStoreMode(request, {
    storeDir,
    migrationOwnerDir: join(desktopDir(), "keychain-migrations"),
    facts: async () =>
      readSecretStoreFacts({ storeDir, hqHome: orvantaHome(), settings: await settings.get() }),
    holder: createEnclaveHolder,
  });
  const { mode } = choice;
  console.info(`[km] secret store ${mode.kind} (${choice.why})`);
  if (mode.kind === "file")
    console.info(`[km] Test secret store on: ${mode.file} (no OS keychain)`);

  const lock = createSecretStoreLock();
  lock.onLock((reason) => console.warn(`[km] secure store locked (${reason})`));
  if (choice.lock) lock.lock(choice.lock);
  return { mode: mode.kind, storeDir, lock, ...buildStore(mode, lock) };
}
