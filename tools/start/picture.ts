import { writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { connectControl } from "@orvanta/chromium-shell/client";
import { controlSocket } from "./sockets.ts";

const file = resolve(process.argv[2] ?? "orvanta.png");

async function savePicture(): Promise<void> {
  const application = await connectControl(controlSocket, 0).catch(() => {
    throw new Error("orvanta doesn't run on Chromium here. Start it with `npm start` first.");
  });
  try {
    const [window] = await application.windows();
    if (!window?.visible || window.minimized) {
      throw new Error("The window is hidden. `npm start` brings it back.");
    }
    await writeFile(file, Buffer.from(await application.picture(), "base64"));
  } finally {
    application.disconnect();
  }
  console.log(`Saved a picture of the window as ${file}`);
}

await savePicture().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
