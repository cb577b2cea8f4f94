/*
 * Checks both ways of starting again: through Electron's `relaunch`, and for an AppImage by
 * running the image file itself after the application has quit. A shell script plays the image and
 * leaves a file as proof that it ran.
 */
import { EventEmitter } from "node:events";
import { existsSync } from "node:fs";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { App } from "electron";
import { expect, onTestFinished, test, vi } from "vitest";
import { startAgain } from "./start-again.ts";

test.skipIf(process.platform === "win32")(
  "an AppImage starts anew from its file, and not from the folder that goes with it",
  async () => {
    const home = await mkdtemp(join(tmpdir(), "start-again-"));
    onTestFinished(() => rm(home, { recursive: true }));
    const [image, started] = [join(home, "orvanta.AppImage"), join(home, "started")];
    // It needs the right to execute, or the spawn would fail.
    await writeFile(image, `#!/bin/sh\necho "$@" >"${started}"\n`, { mode: 0o700 });
    const env = { APPIMAGE: image, APPDIR: "/tmp/.mount_orvanta" };
    const argv = ["orvanta", "--no-sandbox"];
    const relaunch = vi.fn();
    const app = Object.assign(new EventEmitter(), { relaunch, releaseSingleInstanceLock() {} });

    const again = (execPath: string) => startAgain(app as unknown as App, { env, argv, execPath });
    // The AppImage's variables are set, but the program lies outside `APPDIR`, so they count as
    // inherited.
    again("/opt/orvanta/orvanta");
    expect(relaunch).toHaveBeenCalledOnce();
    again("/tmp/.mount_orvanta/orvanta");
    expect(relaunch).toHaveBeenCalledOnce();
    // Nothing may start before `quit`.
    expect(existsSync(started)).toBe(false);
    app.emit("quit");
    // The process is detached and nobody awaits it, hence the polling. `argv.slice(1)` has dropped
    // the program's name.
    await expect.poll(() => readFile(started, "utf8").catch(() => "")).toBe("--no-sandbox\n");
  },
);
