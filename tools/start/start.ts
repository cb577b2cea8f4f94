import { join } from "node:path";
import {
  desktopDir,
  profileHqHome,
} from "../../apps/desktop/src/main/hq-lifecycle/data-home/paths.ts";
import { startCloud } from "../cloud/src/cloud.ts";
import { readCloudSettings } from "../cloud/src/settings.ts";
import { build } from "../lib/build.ts";
import { step } from "../lib/commands.ts";
import { runTool } from "../lib/tool.ts";
import { startVirtualDisplay } from "../system/display.ts";
import { startKeyringSession } from "../system/keyring-session.ts";
import {
  chromium,
  ensureSystemPrograms,
  keyring,
  sessionBus,
  virtualDisplay,
} from "../system/packages.ts";
import { type Launch, openApplication, startApplication } from "./application.ts";
import { writeDesktopEntry } from "./desktop-entry.ts";
import { answerLaterStarts, askEarlierStart, holdCheckout } from "./one-start.ts";
import { chooseShell, type Shell } from "./shell.ts";
import { controlSocket } from "./sockets.ts";

const STARTING = "orvanta is already starting.";
const RUNNING = [
  "orvanta is already running. Its window comes to the front.",
  "To update it or use `npm run dev`, first end it with Ctrl+C where it was started. Its HQ keeps running.",
].join("\n");

/** The page then follows its sources, and the main process's console is heard here. */
const isDev = process.argv.includes("--dev");

/** Opens the application as someone would who just got the source. */
async function start(atEnd: AsyncDisposableStack): Promise<number> {
  const earlier = await askEarlierStart();
  if (earlier) {
    console.log(earlier);
    return 0;
  }
  let answerLater = () => STARTING;
  atEnd.defer(answerLaterStarts(() => answerLater()));

  const shell = await chooseShell();
  console.log(shell.notice);
  await ensureSystemPrograms([
    ...(shell.onChromium ? [chromium] : []),
    ...(shell.onVirtualScreen ? [virtualDisplay, sessionBus, keyring] : []),
  ]);
  const services = await hostedServices(atEnd);
  await build(services.env);
  atEnd.defer(holdCheckout());
  const pages = isDev ? await servePages(atEnd) : {};
  if (shell.onVirtualScreen) await replaceDesktop(atEnd);

  const launch: Launch = {
    args: [...shell.args, "."],
    env: {
      ...process.env,
      ...shell.env,
      ...services.env,
      ...pages,
      CHROMIUM_SHELL_CONTROL: controlSocket,
    },
  };
  if (process.platform === "linux" && !shell.onVirtualScreen) {
    atEnd.defer(await writeDesktopEntry(launch));
  }
  const application = openApplication(launch, { isAloud: isDev });
  atEnd.defer(application.end);
  answerLater = () => {
    startApplication(launch);
    return RUNNING;
  };
  console.log(`\n${directions({ ...shell, ...services }).join("\n")}`);

  const code = await application.ended;
  if (code !== 0) throw new Error(`orvanta ended with code ${code}.\n${application.output()}`);
  return code;
}

const directions = ({ onVirtualScreen, mail }: Shell & HostedServices) => [
  ...(onVirtualScreen
    ? ["Look at it    npm run picture, which saves the window as orvanta.png"]
    : []),
  ...(mail ? [`Mailed codes  ${mail}, where you also approve a new HQ`] : []),
  ...(isDev ? ["Change it     The page follows as you type. For the main process, restart."] : []),
  `Its log       ${join(logFolder(), "km.log")}`,
  'End it        Ctrl+C. The HQ keeps running; "Quit and stop HQ" in the application ends both.',
];

function logFolder(): string {
  const ownHome = profileHqHome(process.env, () => null);
  return desktopDir(ownHome ? { ORVANTA_HOME: ownHome } : process.env);
}

async function servePages(atEnd: AsyncDisposableStack): Promise<Record<string, string>> {
  const { startPageServer } = await import("./page-server.ts");
  const server = await step("Started the pages' server", startPageServer);
  atEnd.defer(server.close);
  return { ELECTRON_RENDERER_URL: server.url };
}

/** A screen, a session bus and a keychain for a computer without a desktop. */
async function replaceDesktop(atEnd: AsyncDisposableStack): Promise<void> {
  const folder = join(readCloudSettings().dataFolder, "keychain");
  atEnd.defer(await startKeyringSession({ folder, detached: true }));
  const display = await startVirtualDisplay(undefined, { detached: true });
  atEnd.defer(display.stop);
  Object.assign(process.env, display.env);
}

interface HostedServices {
  readonly env: Readonly<Record<string, string>>;
  /** Where one reads the codes that they mail. */
  readonly mail?: string;
}

/** The services that the environment names, otherwise small ones of this computer's own. */
async function hostedServices(atEnd: AsyncDisposableStack): Promise<HostedServices> {
  if (process.env.ZELK_CONTROL_PLANE_URL && process.env.ZELK_CLERK_FRONTEND_API) return { env: {} };
  const cloud = await step("Started the account service and the control plane", () =>
    startCloud({
      ...readCloudSettings(),
      onMail: (email, code) => console.log(`\nMail to ${email}: your code is ${code}`),
    }),
  );
  atEnd.defer(cloud.close);
  return { env: cloud.applicationEnv, mail: cloud.operatorUrl };
}

await runTool(start, { codeWhenInterrupted: 0 });
