import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { capture, root } from "../lib/commands.ts";

const STARTS = `
  import { answerLaterStarts, askEarlierStart } from "./tools/start/one-start.ts";
  const end = answerLaterStarts(() => "It runs.");
  await new Promise((resolve) => setTimeout(resolve, 50));
  console.log(await askEarlierStart());
  end();`;

// A socket's path has room for about a hundred characters.
test.each(["home", "h".repeat(100)])(
  "a later start is told of the first, with the home %s",
  async (name) => {
    const folder = mkdtempSync(join(tmpdir(), "o-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const env = { ...process.env, HOME: join(folder, name) };
    const script = ["--input-type=module", "-e", STARTS];
    expect(await capture(process.execPath, script, { env })).toEqual({
      code: 0,
      output: "It runs.\n",
    });
  },
);

const HOLDS = `
  import { holdCheckout, isCheckoutHeld } from "./tools/start/one-start.ts";
  const before = await isCheckoutHeld();
  const letGo = holdCheckout();
  const whileOpen = await isCheckoutHeld();
  letGo();
  console.log([before, whileOpen, await isCheckoutHeld()].join());`;

test("installations are told of an open window, for as long as it is open", async () => {
  const home = mkdtempSync(join(tmpdir(), "o-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const env = { ...process.env, HOME: home };
  const script = ["--input-type=module", "-e", HOLDS];
  expect((await capture(process.execPath, script, { env })).output).toBe("false,true,false\n");
});

test("a later start is told of one that was suspended", async () => {
  const home = mkdtempSync(join(tmpdir(), "o-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const env = { ...process.env, HOME: home };
  const start = (then: string) => [
    "--input-type=module",
    "-e",
    `import { answerLaterStarts, askEarlierStart } from "./tools/start/one-start.ts"; ${then}`,
  ];
  const suspended = spawn(process.execPath, start("answerLaterStarts(() => ''); console.log()"), {
    cwd: root,
    env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  onTestFinished(() => void suspended.kill("SIGKILL"));
  await once(suspended.stdout, "data");
  suspended.kill("SIGSTOP");
  const later = start("console.log(await askEarlierStart()); process.exit()");
  expect((await capture(process.execPath, later, { env })).output).toContain("Ctrl+Z");
});
