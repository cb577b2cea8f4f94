import { once } from "node:events";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { connectControl } from "@orvanta/chromium-shell/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { root } from "../lib/commands.ts";
import { startVirtualDisplay } from "../system/display.ts";
import { kill, runningProcesses } from "../system/processes.ts";
import { openApplication, startApplication } from "./application.ts";

const STARTS_ANEW = `
  import { app } from "electron";
  if (!process.argv.includes("--anew")) {
    app.whenReady().then(() => {
      app.relaunch({ args: [...process.argv.slice(1), "--anew"] });
      app.exit(0);
    });
  }`;

test("an application that starts itself anew is followed, and ended with all its processes", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-start-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  await writeFile(join(folder, "index.js"), STARTS_ANEW);
  await writeFile(join(folder, "package.json"), '{ "type": "module" }');
  const display = await startVirtualDisplay();
  onTestFinished(display.stop);

  const control = join(folder, "control");
  const application = openApplication({
    args: [folder],
    env: {
      ...process.env,
      ...display.env,
      ELECTRON_OVERRIDE_DIST_PATH: join(root, "packages/chromium-shell/bin"),
      CHROMIUM_SHELL_CONTROL: control,
    },
  });
  const ended = vi.fn();
  application.ended.then(ended);
  const successor = await vi.waitFor(async () => {
    const { pid, argv } = await (await connectControl(control)).mainProcess();
    expect(argv).toContain("--anew");
    return pid;
  }, 10_000);
  expect(ended).not.toHaveBeenCalled();

  await application.end();
  expect(await application.ended).toBe(0);
  expect(runningProcesses().map(({ pid }) => pid)).not.toContain(successor);
});

test.each(["has no control socket", "hangs"])(
  "an application that takes no signal and %s is ended too",
  async (state) => {
    const folder = await mkdtemp(join(tmpdir(), "orvanta start "));
    onTestFinished(() => rm(folder, { recursive: true }));
    const control = join(folder, "control");
    if (state === "hangs") {
      const silent = createServer().listen(control);
      onTestFinished(() => void silent.close());
    }
    const stubborn = `#!/bin/sh\ntrap "" TERM INT\necho $$\nwhile :; do sleep 1; done`;
    await writeFile(join(folder, "electron"), stubborn, { mode: 0o755 });
    const application = openApplication({
      args: [],
      env: {
        ...process.env,
        ELECTRON_OVERRIDE_DIST_PATH: folder,
        CHROMIUM_SHELL_CONTROL: control,
      },
    });
    await vi.waitFor(() => expect(application.output()).toMatch(/^\d+$/), 10_000);

    await application.end();
    await application.ended;
    expect(runningProcesses().map(({ pid }) => `${pid}`)).not.toContain(application.output());
  },
);

test("a browser that the application has opened outlives it", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-start-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const programs = {
    electron: 'trap "exit 0" INT; xdg-open https://example.com/; while :; do sleep 0.1; done',
    "xdg-open": 'sleep 60 & echo $! >"$0.pid"',
  };
  for (const [name, script] of Object.entries(programs))
    await writeFile(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  const application = openApplication({
    args: [],
    env: {
      ...process.env,
      PATH: `${folder}:${process.env.PATH}`,
      ELECTRON_OVERRIDE_DIST_PATH: folder,
      CHROMIUM_SHELL_CONTROL: join(folder, "control"),
    },
  });
  const browser = await vi.waitFor(async () => {
    const pid = Number(await readFile(join(folder, "xdg-open.pid"), "utf8"));
    expect(pid).toBeGreaterThan(0);
    return pid;
  }, 10_000);
  onTestFinished(() => kill(browser));

  await application.end();
  expect(await application.ended).toBe(0);
  expect(runningProcesses().map(({ pid }) => pid)).toContain(browser);
});

test("an application that prints much runs on, though nobody reads it", async () => {
  const folder = await mkdtemp(join(tmpdir(), "orvanta-start-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const talkative = "#!/bin/sh\nhead -c 1000000 /dev/zero";
  await writeFile(join(folder, "electron"), talkative, { mode: 0o755 });
  const env = { ...process.env, ELECTRON_OVERRIDE_DIST_PATH: folder, CHROMIUM_SHELL_CONTROL: "" };
  expect(await once(startApplication({ args: [], env }), "exit")).toEqual([0, null]);
});
