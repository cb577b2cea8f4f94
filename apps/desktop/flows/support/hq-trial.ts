import { globSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Trial } from "../../../hq/src/trials/trial-file.ts";

/** Makes the running HQ of an application misbehave, or with `{}` behave again. */
export function playTrial(data: string, trial: Trial): void {
  for (const folder of globSync(join(data, "orvanta/*"))) playTrialIn(folder, trial);
}

/** The same for the HQ that has this folder. */
export function playTrialIn(folder: string, trial: Trial): void {
  const draft = join(folder, "trial.json.new");
  writeFileSync(draft, JSON.stringify(trial));
  renameSync(draft, join(folder, "trial.json"));
}

/** The HQ answers no reading but these, and those that show it to be alive. */
export function readsFailBut(...paths: string[]): Trial {
  const spared = ["/health", "/identity", "/info", "/events", ...paths];
  const http = spared.map((path) => ({ route: `GET ${path}` }));
  return { http: [...http, { route: "GET *", status: 500 }] };
}
