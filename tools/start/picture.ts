import { writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { connectControl } from "@orvanta/chromium-shell/client";
import { controlSocket } from "./control-socket.ts";

const file = resolve(process.argv[2] ?? "orvanta.png");
try {
  const application = await connectControl(controlSocket());
  await writeFile(file, Buffer.from(await application.picture(), "base64"));
  application.disconnect();
  console.log(`Saved a picture of the window as ${file}`);
} catch {
  console.error("orvanta doesn't run on Chromium here. Start it with `npm start` first.");
  process.exitCode = 1;
}
