import { join } from "node:path";
import { createRemoteHqs } from "../hq-choice/remote-hqs.ts";
import { prepareActiveHq } from "../hq-lifecycle/data-home/active-hq-folder.ts";
import {
  applicationDataDir,
  kmLogPath,
  orvantaHome,
  profileHqHome,
} from "../hq-lifecycle/data-home/paths.ts";
import type { SecretStoreRequest } from "../hq-lifecycle/secrets/store-mode.ts";
import { createSetupCompletion } from "../hq-lifecycle/setup/setup-completion.ts";
import { ensurePrivateFolder } from "../lib/files.ts";
import { initKmLogging } from "../log/km-log.ts";
import { createDraftStore } from "../settings/draft-store.ts";
import { createSettingsStore } from "../settings/settings-store.ts";
import { readBundleHome } from "./bundle.ts";
import { takeOverOlderData } from "./older-data.ts";
import { openSecretStore } from "./secret-store.ts";

/** Finds or makes the folders of this run, with its secrets, and starts the log in them. */
export async function openDataHome(secretStoreRequest: SecretStoreRequest) {
  const hqHome = profileHqHome(process.env, readBundleHome);
  if (hqHome) {
    process.env.ORVANTA_HOME = hqHome;
    console.info(`[hq] KM_DATA_DIR is set: HQ folders live in ${hqHome}`);
  }
  const dataDir = applicationDataDir();
  for (const folder of [orvantaHome(), dataDir]) ensurePrivateFolder(folder);
  const settings = createSettingsStore(dataDir);
  const secrets = await openSecretStore(secretStoreRequest, settings);
  // Before the log starts: an older version's log is to become its beginning.
  const olderData = await takeOverOlderData(settings, secrets.keychain);
  const kmLog = kmLogPath();
  initKmLogging(kmLog);

  const folder = olderData.blocked === null ? await prepareActiveHq(settings) : olderData.target;
  const logsFolder = join(folder.dir, "logs");
  return {
    dataDir,
    settings,
    drafts: createDraftStore(dataDir),
    remoteHqs: createRemoteHqs({
      folder: join(orvantaHome(), "remote-hqs"),
      keychain: secrets.keychain,
    }),
    secrets,
    olderData,
    /** The HQ that this run works with. */
    folder,
    kmLog,
    setup: createSetupCompletion(settings, folder.dir),
    logsFolder,
    hqLog: join(logsFolder, "hq.log"),
  };
}
