import { setTimeout as delay } from "node:timers/promises";
import { isDiskFull } from "./failure.ts";
import { type Hq, startHq } from "./hq.ts";
import { takeBearers } from "./process/bearers.ts";
import { awaitWholeBackup } from "./process/folder-watch.ts";
import { readLaunchOptions } from "./process/launch-options.ts";
import { FolderInUse } from "./store/database.ts";
import { createTrials, forgetAll } from "./trials/trial-file.ts";

const LOCKED_EXIT_CODE = 3;
const LOST_EXIT_CODE = 4;

// These streams are the log file: when a full disk refuses to write it, the HQ goes on without.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);

try {
  const options = readLaunchOptions(process.argv.slice(2));
  const bearers = takeBearers(options.secretsFd, process.env);
  const trials = createTrials(options.dataDir);
  const stop = () => {
    if (trials.current().process?.ignoreShutdown) return;
    hq.close();
    process.exit(0);
  };
  // Closes nothing: that would still write, into files that aren't this HQ's own.
  const onLost = (what: string) => {
    console.error(`[hq] ${what} was replaced or removed, so this HQ ends`);
    awaitWholeBackup(options.dataDir);
    process.exit(LOST_EXIT_CODE);
  };
  const start = async (inPlaceOf?: Hq) => {
    const { startDelayMs = 0, exitCode, forget } = trials.current().process ?? {};
    await delay(startDelayMs);
    if (exitCode !== undefined) process.exit(exitCode);
    if (forget) forgetAll(options.dataDir);
    return startHq({ options, bearers, trials, inPlaceOf, onShutdown: stop, onLost });
  };
  let hq = await start();
  // A new process would take a second.
  process.on("SIGUSR2", async () => {
    hq.close();
    hq = await start(hq);
  });
  process.on("SIGTERM", stop);
  process.on("SIGINT", stop);
  // A full disk ends what can't be written, such as the start of a routine, and not all the rest.
  process.on("uncaughtException", (error) => {
    console.error("[hq]", error);
    if (!isDiskFull(error)) process.exit(1);
  });
  console.log(`[hq] listens on ${hq.managementPort} (management) and ${hq.channelPort} (chat)`);
} catch (error) {
  const locked = error instanceof FolderInUse;
  console.error("[hq]", locked ? "another HQ runs in this folder" : error);
  process.exit(locked ? LOCKED_EXIT_CODE : 1);
}
