import { parseArgs } from "node:util";
import { seedFolder } from "./seed-folder.ts";

const { values } = parseArgs({
  options: {
    "data-dir": { type: "string" },
    agents: { type: "string", default: "3" },
    conversations: { type: "string", default: "20" },
    messages: { type: "string", default: "400" },
  },
});
const dataDir = values["data-dir"];
if (!dataDir) throw new Error("--data-dir is required");

seedFolder({
  dataDir,
  agents: Number(values.agents),
  conversations: Number(values.conversations),
  messages: Number(values.messages),
});
