import { writeFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { connectControl } from "./client.ts";

const USAGE = `Works a running application through its control socket (CHROMIUM_SHELL_CONTROL).

  control picture out.png [window]     save a picture of a window
  control OPERATION [ARGUMENT...]      any operation of the README; arguments are JSON or plain text`;

const { positionals } = parseArgs({ allowPositionals: true });
const [operation, ...args] = positionals;
const path = process.env.CHROMIUM_SHELL_CONTROL;
if (!operation || !path) {
  console.error(USAGE);
  process.exit(2);
}

const control = await connectControl(path, 0);
if (operation === "picture") {
  const [file = "picture.png", window] = args;
  const picture = await (window ? control.picture(Number(window)) : control.picture());
  writeFileSync(file, Buffer.from(picture, "base64"));
} else {
  const run = control[operation as "windows"] as (...args: unknown[]) => Promise<unknown>;
  const value = await run(...args.map(readArgument));
  if (value !== undefined) console.log(JSON.stringify(value, null, 2));
}
control.disconnect();

function readArgument(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
