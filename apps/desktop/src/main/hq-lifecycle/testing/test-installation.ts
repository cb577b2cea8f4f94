/*
 * Builds a throwaway HQ installation in a temporary folder, so that tests can start real HQ
 * processes through a real supervisor. The data folder, the program and the keychain's migration
 * folder all lie under one home, and each launch works on that same data folder. Signals and child
 * processes are recorded across launches, the signals for tests to look at and the children for
 * the cleanup. Call remove at the end, as nothing else here ends the processes or deletes the
 * home.
 */
import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { Trial } from "../../../../../hq/src/trials/trial-file.ts";
import { newHqId } from "../../lib/hq-id.ts";
import { createDefaultKeychainStore } from "../keychain/keychain-store.ts";
import { readPortsFile } from "../process/running-files.ts";
import { defaultProcessKiller, type ProcessKiller } from "../process/signals.ts";
import { defaultProcessSpawner } from "../process/spawner.ts";
import { GatewaySupervisor } from "../supervisor/gateway-supervisor.ts";
import type { SupervisorOptions } from "../supervisor/hq-context.ts";

/** The development HQ's version. */
export const HQ_VERSION = "0.2.0";

export type TestInstallation = ReturnType<typeof createTestInstallation>;

/** @param prelude runs in the HQ's process before the HQ does */
export function createTestInstallation(prelude = "") {
  const home = mkdtempSync(join(tmpdir(), "orvanta-hq-"));
  const hqId = newHqId();
  const dir = join(home, hqId);
  const program = join(home, "program", "apps", "hq", "dist");
  const source = pathToFileURL(join(import.meta.dirname, "../../../../../hq/src/index.ts")).href;
  mkdirSync(dir);
  const meta = { hqId, displayName: "", skipLegacyBearers: true };
  writeFileSync(join(dir, "hq.json"), JSON.stringify(meta));
  mkdirSync(program, { recursive: true });
  // The program is a two-line stub that loads the HQ from its source. The import is dynamic
  // because a static one would be evaluated before the prelude.
  writeFileSync(join(program, "index.js"), `${prelude}\nawait import(${JSON.stringify(source)});`);

  // A random service name keeps the entries of one installation apart from those of another.
  const keychain = createDefaultKeychainStore({
    service: `orvanta-test-${randomUUID()}`,
    migrationOwnerDir: join(home, "keychain-migrations"),
  });
  const signals: [number, string][] = [];
  const killer: ProcessKiller = {
    ...defaultProcessKiller,
    signal(pid, name) {
      signals.push([pid, name]);
      defaultProcessKiller.signal(pid, name);
    },
    signalGroup(groupId, name) {
      // A group is noted as a negative number, as POSIX kill writes it: a signal to group 4321 is
      // listed as [-4321, name], one to process 4321 as [4321, name].
      signals.push([-groupId, name]);
      defaultProcessKiller.signalGroup(groupId, name);
    },
  };

  const launched: ChildProcess[] = [];
  const running = async () => {
    const ports = await readPortsFile(dir);
    if (!ports) throw new Error("No HQ has written its ports");
    return ports;
  };
  return {
    home,
    folder: { hqId, dir },
    keychain,
    /** Every signal that any of the launches sent. */
    signals,
    /** The supervisor of one more launch of the application. */
    launch: (options?: Partial<SupervisorOptions>) =>
      new GatewaySupervisor({
        folder: { hqId, dir },
        projectRoot: join(home, "program"),
        bundledHqVersion: HQ_VERSION,
        bundledHqBuild: Promise.resolve(null),
        controlPlaneUrl: "",
        ports: {},
        keychain,
        killer,
        chatTokenRotation: "off",
        ...options,
        // It stands after the spread options so that a spawn given by the test is wrapped and
        // doesn't replace the recording. Otherwise remove would not know those children.
        spawn(...command) {
          const child = (options?.spawn ?? defaultProcessSpawner)(...command);
          launched.push(child);
          return child;
        },
      }),
    /** Makes the HQ misbehave from now on. */
    play: (trial: Trial) => writeFileSync(join(dir, "trial.json"), JSON.stringify(trial)),
    running,
    read: (name: string) => readFileSync(join(dir, name), "utf8"),
    async remove() {
      // By the process and not by its id, which may be someone else's by now.
      for (const hq of launched) hq.kill("SIGKILL");
      await keychain.clearIssuedGateway(hqId);
      // kill only sends the signal and doesn't wait for the end, so a dying HQ may still hold
      // files here. The retries bridge that.
      rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
