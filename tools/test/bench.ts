import { spawn } from "node:child_process";
import { once } from "node:events";
import { build } from "../lib/build.ts";
import { packaged, root } from "../lib/commands.ts";
import {
  chromium,
  ensureSystemPrograms,
  keyring,
  sessionBus,
  virtualDisplay,
} from "../system/packages.ts";

/** Prints how fast the application is on this machine, measured in its real window. */
await ensureSystemPrograms([chromium, virtualDisplay, sessionBus, keyring]);
await build();
const measuring = spawn(
  packaged("vitest"),
  ["run", "--config", "apps/desktop/flows/speed/vitest.config.ts", "--root", root],
  { cwd: root, stdio: "inherit" },
);
const [code] = await once(measuring, "exit");
process.exitCode = code ?? 1;
