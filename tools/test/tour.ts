import { join } from "node:path";
import { build } from "../lib/build.ts";
import { packageScript, root, runScript, step } from "../lib/commands.ts";
import { runTool } from "../lib/tool.ts";
import { ensureSystemPrograms, FOR_FLOWS } from "../system/packages.ts";

/** Takes the README's tour in the real window, and its pictures on the way. */
async function tour(): Promise<number> {
  await ensureSystemPrograms(FOR_FLOWS);
  await build();
  await step("Took the tour and saved its pictures in docs/", () =>
    runScript(packageScript("vitest"), ["run", "--project", "flows", "tour.flow"], {
      env: { ...process.env, TOUR_PICTURES: join(root, "docs") },
    }),
  );
  return 0;
}

await runTool(tour);
