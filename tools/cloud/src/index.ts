import { parseArgs } from "node:util";
import { startCloud } from "./cloud.ts";
import { readCloudSettings } from "./settings.ts";

const settings = readCloudSettings();
const { values } = parseArgs({
  options: {
    "account-port": { type: "string", default: String(settings.accountPort) },
    "control-plane-port": { type: "string", default: String(settings.controlPlanePort) },
    data: { type: "string", default: settings.dataFolder },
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
}).catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});

console.log(`Account service      ${cloud.accountUrl}`);
console.log(`Control plane        ${cloud.controlPlaneUrl}`);
console.log(`Codes and approvals  ${cloud.operatorUrl}`);
