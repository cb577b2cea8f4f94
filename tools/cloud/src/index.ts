import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { startCloud } from "./cloud.ts";

const { values } = parseArgs({
  options: {
    "account-port": { type: "string", default: process.env.CLOUD_ACCOUNT_PORT ?? "4710" },
    "control-plane-port": {
      type: "string",
      default: process.env.CLOUD_CONTROL_PLANE_PORT ?? "4711",
    },
    data: {
      type: "string",
      default: process.env.CLOUD_DATA ?? join(homedir(), ".orvanta-cloud"),
    },
    "silent-account-service": { type: "boolean", default: false },
    "silent-control-plane": { type: "boolean", default: false },
  },
});

const cloud = await startCloud({
  accountPort: Number(values["account-port"]),
  controlPlanePort: Number(values["control-plane-port"]),
  dataFolder: values.data,
  switches: {
    accountServiceSilent: values["silent-account-service"],
    controlPlaneSilent: values["silent-control-plane"],
  },
  onMail: (email, code) => console.log(`Code for ${email}: ${code}`),
});

console.log(`Account service      ${cloud.accountUrl}`);
console.log(`Control plane        ${cloud.controlPlaneUrl}`);
console.log(`Codes and approvals  ${cloud.accountUrl}/`);
