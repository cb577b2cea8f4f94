import { packaged, run } from "../lib/commands.ts";

const projects = [
  "apps/desktop/tsconfig.main.json",
  "apps/desktop/tsconfig.renderer.json",
  "apps/desktop/tsconfig.together.json",
  "apps/desktop/tsconfig.flows.json",
  "apps/hq/tsconfig.json",
  "packages/chromium-shell/tsconfig.json",
  "tools/cloud/tsconfig.json",
  "tools/tsconfig.json",
];

const inColour = Boolean(process.stdout.isTTY);

export async function checkTypes(): Promise<void> {
  await Promise.all(
    projects.map((project) => run(packaged("tsc"), ["-p", project, "--pretty", `${inColour}`])),
  );
}

export async function checkStyle(): Promise<void> {
  await run(packaged("biome"), [
    "check",
    "--error-on-warnings",
    `--colors=${inColour ? "force" : "off"}`,
  ]);
}
