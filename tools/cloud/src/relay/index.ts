import { randomBytes } from "node:crypto";
import { parseArgs } from "node:util";
import { startRelay } from "./relay.ts";

const { values } = parseArgs({
  options: {
    port: { type: "string", default: "4712" },
    "hq-id": { type: "string", default: "vps" },
    "hq-port": { type: "string", default: "9300" },
  },
});

const credential = process.env.RELAY_CREDENTIAL || randomBytes(24).toString("base64url");
const relay = await startRelay({
  port: Number(values.port),
  credential,
  portOf: (id) => (id === values["hq-id"] ? Number(values["hq-port"]) : undefined),
});

console.log(`Relay URL         ${relay.url}`);
console.log(`Management URL    ${relay.url.replace("ws://", `http://${values["hq-id"]}.`)}`);
if (!process.env.RELAY_CREDENTIAL) console.log(`Relay credential  ${credential}`);
