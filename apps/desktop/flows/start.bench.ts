import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "vitest";
import { type AppOptions, newHome, startApp } from "./support/app.ts";
import { report } from "./support/bench-report.ts";
import { startTestCloud } from "./support/cloud.ts";
import { signUp } from "./support/first-run.ts";
import { median, timeOfStart, whenAgentIsDrawn } from "./support/start-time.ts";

const ROUNDS = 9;
const settings = { setupCompletedAt: "2026-01-01T00:00:00Z" };

test("the start, with the HQ running", async () => {
  const starts = {
    bare: await bareWindow(),
    withoutAccount: await installation(),
    signedIn: await signedInInstallation(),
  };
  const times = { bare: [] as number[], withoutAccount: [] as number[], signedIn: [] as number[] };
  // In turns, so that all three meet the same computer.
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const kind of ["bare", "withoutAccount", "signedIn"] as const) {
      times[kind].push(await timeOfStart(starts[kind]));
    }
  }

  const bare = median(times.bare);
  const row = (what: string, times: number[], goal: string): [string, string, string] => [
    what,
    `${median(times).toFixed(0)} ms, ${(median(times) / bare).toFixed(2)} x`,
    goal,
  ];
  report([
    ["The start of a bare window", `${bare.toFixed(0)} ms`, ""],
    row("  of a usable chat, without an account service", times.withoutAccount, "under 1.25 x"),
    row("  of a usable chat, signed in", times.signedIn, "under 1.35 x"),
  ]);
});

/** The least that an application can be: one window, and a page without a script. */
async function bareWindow(): Promise<AppOptions> {
  const home = await newHome();
  const files = {
    "package.json": JSON.stringify({ name: "bare", type: "module" }),
    "index.html": "<!doctype html><main><button>Robin</button>",
    "index.js": `import { app, BrowserWindow } from "electron";
      app.whenReady().then(() => {
        const window = new BrowserWindow({ width: 1200, height: 800, show: false });
        window.once("ready-to-show", () => window.show());
        window.loadFile(import.meta.dirname + "/index.html");
      });`,
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(home.folder, name), text);
  return startedOnce({ home, entry: home.folder });
}

const installation = async (): Promise<AppOptions> =>
  startedOnce({ home: await newHome(), settings });

async function signedInInstallation(): Promise<AppOptions> {
  const cloud = await startTestCloud();
  const options = { home: await newHome(), env: cloud.applicationEnv };
  const { page, control, exited } = await startApp({ ...options, settings });
  await page.evaluate(whenAgentIsDrawn);
  await page.evaluate(() => location.assign("#/account"));
  await signUp(page, cloud);
  await page.waitForURL(/#\/chat/);
  await control.exit(0).catch(() => undefined);
  await exited;
  return startedOnce(options);
}

/** A first start makes folders, fills caches and starts the HQ, which lives on. */
async function startedOnce(options: AppOptions): Promise<AppOptions> {
  await timeOfStart(options);
  return { ...options, settings: undefined };
}
