import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../lib/build.ts";
import { packaged, root, step } from "../lib/commands.ts";
import { runTool } from "../lib/tool.ts";
import {
  chromium,
  ensureSystemPrograms,
  keyring,
  sessionBus,
  virtualDisplay,
} from "../system/packages.ts";
import { checkStyle, checkTypes } from "./checks.ts";

/** Everything that has to hold: types, style, unit tests, and flows in the real window. */
async function test(atEnd: AsyncDisposableStack): Promise<number> {
  await ensureSystemPrograms([chromium, virtualDisplay, sessionBus, keyring]);
  await Promise.all([step("The types fit", checkTypes), step("The style holds", checkStyle)]);
  await build();

  const reports = await mkdtemp(join(tmpdir(), "orvanta-test-"));
  atEnd.defer(() => rm(reports, { recursive: true, force: true }));
  const report = join(reports, "report.json");
  const tests = spawn(
    packaged("vitest"),
    ["run", "--reporter=default", "--reporter=json", `--outputFile=${report}`],
    { cwd: root, stdio: "inherit" },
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

await runTool(test);
