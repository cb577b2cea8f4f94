import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Cloud, startCloud } from "../../../../tools/cloud/src/cloud.ts";
import { whenDone } from "./ownership.ts";

/** What people do by hand at the hosted services: read mail, answer on the phone, cause trouble. */
export interface Operator {
  operate(method: string, path: string, body?: object): Promise<Response>;
  mailedCode(): Promise<string>;
}

export type TestCloud = Cloud & Operator;

export function operatorOf({ operatorUrl }: Pick<Cloud, "operatorUrl">): Operator {
  return {
    operate: (method, path, body) =>
      fetch(`${operatorUrl}operator${path}`, {
        method,
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      }),
    async mailedCode() {
      const answer = await fetch(`${operatorUrl}operator/code`);
      return ((await answer.json()) as { code: string }).code;
    },
  };
}

/** Hosted services of its own; `applicationEnv` leads the application to them. */
export async function startTestCloud(): Promise<TestCloud> {
  const dataFolder = await mkdtemp(join(tmpdir(), "orvanta-cloud-"));
  const cloud = await startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder });
  whenDone(async () => {
    await cloud.close();
    await rm(dataFolder, { recursive: true, force: true });
  });
  return { ...cloud, ...operatorOf(cloud) };
}
