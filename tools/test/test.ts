import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../lib/build.ts";
import { packaged, root, step } from "../lib/commands.ts";
import { startVirtualDisplay } from "../system/display.ts";
import {
  chromium,
  ensureSystemPrograms,
  keyring,
  sessionBus,
  virtualDisplay,
} from "../system/packages.ts";
import { checkStyle, checkTypes } from "./checks.ts";

/** Everything that has to hold: types, style, unit tests, and flows in the real window. */
async function test(): Promise<boolean> {
  await ensureSystemPrograms([chromium, virtualDisplay, sessionBus, keyring]);
  await Promise.all([step("The types fit", checkTypes), step("The style holds", checkStyle)]);
  await build();

  const display = await startVirtualDisplay();
  const reports = await mkdtemp(join(tmpdir(), "orvanta-test-"));
  try {
    const report = join(reports, "report.json");
    const reporters = ["--reporter=default", "--reporter=json", `--outputFile=${report}`];
    const tests = spawn(packaged("vitest"), ["run", ...reporters], {
      cwd: root,
      stdio: "inherit",
      env: { ...process.env, DISPLAY: display.name },
    });
    const [code] = await once(tests, "exit");
    const { numPassedTests: passed, numFailedTests: failed } = JSON.parse(
      await readFile(report, "utf8"),
    );
    console.log(`\n${passed} passed, ${failed} failed`);
    return code === 0 && passed > 0;
  } finally {
    display.stop();
    await rm(reports, { recursive: true, force: true });
  }
}

const passed = await test().catch((error: Error) => {
  console.error(`\n${error.message}`);
  return false;
});
process.exit(passed ? 0 : 1);
