import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, statfsSync } from "node:fs";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../lib/build.ts";
import { packageScript, root, together } from "../lib/commands.ts";
import { runTool } from "../lib/tool.ts";
import { ensureSystemPrograms, FOR_FLOWS } from "../system/packages.ts";
import { hasInEnvironment, kill, runningProcesses } from "../system/processes.ts";
import { check } from "./checks.ts";

/** The flows run in the Chromium layer's window. */
const withFlows = process.platform === "linux";

/** Everything that has to hold: types, style, unit tests, and flows in the real window. */
async function test(atEnd: AsyncDisposableStack): Promise<number> {
  if (!withFlows) {
    console.log("The flows, and the tests of processes and keychains, run on Linux only.");
  }
  // A fault that the checks find ends the tests.
  const [code] = await Promise.all([runTests(atEnd), check()]);
  return code;
}

async function runTests(atEnd: AsyncDisposableStack): Promise<number> {
  await together([withFlows && ensureSystemPrograms(FOR_FLOWS), build()]);

  // All temporary files of the tests lie in here, and by its name one knows their processes.
  const folder = await mkdtemp(join(hasRoom(IN_MEMORY) ? IN_MEMORY : tmpdir(), "orvanta-test-"));
  atEnd.defer(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  atEnd.defer(() => endProcessesOf(folder));
  const report = join(folder, "report.json");
  const tests = spawn(
    process.execPath,
    [
      packageScript("vitest"),
      "run",
      ...(withFlows ? [] : ["--project=!flows"]),
      "--reporter=default",
      "--reporter=json",
      `--outputFile=${report}`,
    ],
    { cwd: root, stdio: "inherit", env: { ...process.env, TMPDIR: folder } },
  );
  const exit = once(tests, "exit");
  atEnd.defer(async () => {
    tests.kill("SIGINT");
    await exit;
  });
  const [code] = await exit;
  const { numPassedTests: passed, numFailedTests: failed } = JSON.parse(
    await readFile(report, "utf8"),
  );
  console.log(`\n${passed} passed, ${failed} failed`);
  return code === 0 && passed > 0 ? 0 : 1;
}

const IN_MEMORY = "/dev/shm";
const ROOM_BYTES = 4e9;

/** The tests write hundreds of databases and browser profiles, for which a disk takes its time. */
function hasRoom(place: string): boolean {
  if (!existsSync(place)) return false;
  const { bavail, bsize } = statfsSync(place);
  return bavail * bsize > ROOM_BYTES;
}

/** Applications and HQs outlive a run that was broken off. */
function endProcessesOf(folder: string): void {
  const left = runningProcesses().filter((each) => hasInEnvironment(each, folder));
  for (const { pid } of left) kill(pid);
}

await runTool(test);
