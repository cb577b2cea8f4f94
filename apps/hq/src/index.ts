import { startHq } from "./hq.ts";
import { takeBearers } from "./process/bearers.ts";
import { readLaunchOptions } from "./process/launch-options.ts";
import { FolderInUse } from "./store/database.ts";

const LOCKED_EXIT_CODE = 3;

try {
  const options = readLaunchOptions(process.argv.slice(2));
  const bearers = takeBearers(options.secretsFd, process.env);
  const stop = () => void hq.close().finally(() => process.exit(0));
  const hq = await startHq(options, bearers, stop);
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);
  console.log(`[hq] listens on ${hq.managementPort} (management) and ${hq.channelPort} (chat)`);
} catch (error) {
  const locked = error instanceof FolderInUse;
  console.error("[hq]", locked ? "another HQ runs in this folder" : error);
  process.exit(locked ? LOCKED_EXIT_CODE : 1);
}
