import { spawn } from "node:child_process";
import { once } from "node:events";
import { homedir } from "node:os";
import { join } from "node:path";
import { startCloud } from "../cloud/src/cloud.ts";
import { build } from "../lib/build.ts";
import { packaged, root, step } from "../lib/commands.ts";
import { startVirtualDisplay, type VirtualDisplay } from "../system/display.ts";
import { withKeyringSession } from "../system/keyring-session.ts";
import {
  chromium,
  ensureSystemPrograms,
  keyring,
  sessionBus,
  virtualDisplay,
} from "../system/packages.ts";
import { controlSocket } from "./control-socket.ts";
import { chooseShell } from "./shell.ts";

/** Opens the application as someone would who just got the source. */
async function start(): Promise<number> {
  const shell = await chooseShell();
  console.log(`orvanta opens on ${shell.name}.`);

  const hasScreen = process.platform !== "linux" || Boolean(process.env.DISPLAY);
  await ensureSystemPrograms([
    ...(shell.onChromium ? [chromium] : []),
    ...(hasScreen ? [] : [virtualDisplay, sessionBus, keyring]),
  ]);

  const services = await hostedServices();
  let display: VirtualDisplay | undefined;
  try {
    await build(services.env);
    if (!hasScreen) {
      display = await startVirtualDisplay();
      console.log(
        "\nThere is no screen here, so the window opens on a virtual one." +
          "\n`npm run picture` saves a picture of it as orvanta.png.",
      );
    }
    const electron: [string, string[]] = [packaged("electron"), ["."]];
    const [command, args] = hasScreen ? electron : withKeyringSession(...electron);
    const application = spawn(command, args, {
      cwd: root,
      stdio: "inherit",
      env: {
        ...process.env,
        ...shell.env,
        ...services.env,
        ...(display ? { DISPLAY: display.name } : {}),
        CHROMIUM_SHELL_CONTROL: controlSocket(),
      },
    });
    for (const signal of ["SIGINT", "SIGTERM"] as const) {
      process.on(signal, () => application.kill(signal));
    }
    const [code] = await once(application, "exit");
    return code ?? 0;
  } finally {
    display?.stop();
    await services.close();
  }
}

interface HostedServices {
  readonly env: Readonly<Record<string, string>>;
  close(): Promise<void>;
}

/** The services that the environment names, otherwise small ones of this computer's own. */
async function hostedServices(): Promise<HostedServices> {
  if (process.env.ZELK_CONTROL_PLANE_URL && process.env.ZELK_CLERK_FRONTEND_API) {
    return { env: {}, close: async () => {} };
  }
  const cloud = await step("Started the account service and the control plane", () =>
    startCloud({
      accountPort: 4710,
      controlPlanePort: 4711,
      dataFolder: process.env.CLOUD_DATA ?? join(homedir(), ".orvanta-cloud"),
      onMail: (email, code) => console.log(`\nMail to ${email}: your code is ${code}`),
    }),
  );
  console.log(`    Mailed codes and approvals: ${cloud.accountUrl}/`);
  return { env: cloud.applicationEnv, close: cloud.close };
}

process.exit(
  await start().catch((error: Error) => {
    console.error(`\n${error.message}`);
    return 1;
  }),
);
