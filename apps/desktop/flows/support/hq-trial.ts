import { globSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Trial } from "../../../hq/src/trials/trial-file.ts";

/** Makes the running HQ of an application misbehave, or with `{}` behave again. */
export function playTrial(data: string, trial: Trial): void {
  for (const folder of globSync(join(data, "orvanta/*"))) {
    const draft = join(folder, "trial.json.new");
    writeFileSync(draft, JSON.stringify(trial));
    renameSync(draft, join(folder, "trial.json"));
  }
}
