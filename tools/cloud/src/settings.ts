import { homedir } from "node:os";
import { join } from "node:path";
import type { CloudOptions } from "./cloud.ts";

type CloudSettings = Pick<CloudOptions, "accountPort" | "controlPlanePort" | "dataFolder">;

/** Where the services run and keep what they know, unless the environment says otherwise. */
export const readCloudSettings = ({ env } = process): CloudSettings => ({
  accountPort: Number(env.CLOUD_ACCOUNT_PORT || 4710),
  controlPlanePort: Number(env.CLOUD_CONTROL_PLANE_PORT || 4711),
  dataFolder:
    env.CLOUD_DATA ||
    (env.KM_DATA_DIR ? join(env.KM_DATA_DIR, "cloud") : join(homedir(), ".orvanta-cloud")),
});
