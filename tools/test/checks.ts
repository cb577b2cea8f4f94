import { globSync, readFileSync } from "node:fs";
import { join, sep } from "node:path";
import { bridge } from "@orvanta/desktop/shared/bridge-contract.ts";
import { capture, packageScript, root, runScript, step, together } from "../lib/commands.ts";
import { unservedMethods } from "./bridge.ts";
import { missingBuilds } from "./builds.ts";
import { floorFaults, importsOf } from "./floors.ts";

const projects = [
  "apps/desktop/tsconfig.main.json",
  "apps/desktop/tsconfig.renderer.json",
  "apps/desktop/tsconfig.page-tests.json",
  "apps/desktop/tsconfig.flows.json",
  "apps/hq/tsconfig.json",
  "packages/channels/tsconfig.json",
  "packages/chromium-shell/tsconfig.json",
  "tools/cloud/tsconfig.json",
  "tools/tsconfig.json",
];

/** All that can be told without running anything. */
export const check = (): Promise<void> =>
  together([
    step("The types fit", checkTypes),
    step("The style holds", checkStyle),
    step("The imports run downwards", checkFloors),
    step("The bridge is served", checkBridge),
    step("Nothing is unused", checkUse),
    step("Each package runs on every system", checkBuilds),
  ]);

async function checkTypes(): Promise<void> {
  const compiler = packageScript("typescript", "tsc");
  const results = await Promise.all(
    projects.map((project) =>
      capture(process.execPath, [compiler, "-p", project, "--pretty", "false"]),
    ),
  );
  const failed = results.filter(({ code }) => code !== 0);
  // What several projects use is told by each. A fault's further lines are indented.
  const faults = new Set(failed.flatMap(({ output }) => output.trim().split(/\n(?=\S)/)));
  if (failed.length > 0) throw new Error([...faults].join("\n"));
}

async function checkStyle(): Promise<void> {
  await runScript(packageScript("@biomejs/biome", "biome"), [
    "check",
    "--error-on-warnings",
    `--colors=${process.stdout.isTTY ? "force" : "off"}`,
  ]);
}

async function checkFloors(): Promise<void> {
  const files = globSync("apps/*/src/**/*.{ts,tsx}", { cwd: root });
  const imports = files.flatMap((file) =>
    importsOf(file.replaceAll(sep, "/"), readFileSync(join(root, file), "utf8")),
  );
  const faults = floorFaults(imports);
  if (faults.length > 0) throw new Error(faults.join("\n"));
}

async function checkBridge(): Promise<void> {
  const files = globSync("apps/desktop/src/main/**/*.ts", {
    cwd: root,
    exclude: ["**/*.test.ts", "**/testing/**"],
  });
  const source = files.map((file) => readFileSync(join(root, file), "utf8")).join("\n");
  const faults = unservedMethods(bridge, source);
  if (faults.length > 0) throw new Error(faults.join("\n"));
}

async function checkBuilds(): Promise<void> {
  const { packages } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8"));
  const missing = missingBuilds(packages);
  if (missing.length > 0) throw new Error(missing.join("\n"));
}

async function checkUse(): Promise<void> {
  await runScript(packageScript("knip"), ["--no-progress"]);
}
