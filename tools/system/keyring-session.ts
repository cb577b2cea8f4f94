import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

/** Unlocks the keychain, tells the address of its bus, and lasts until its input ends. */
const SESSION = `
  ask() { dbus-send --session --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus."$@"; }
  # The keychain may abort when a client is killed in the middle of a call; another one follows it.
  until echo | gnome-keyring-daemon --foreground --unlock --components=secrets
  do ask GetId || break; sleep 0.05; done >/dev/null &
  until ask NameHasOwner string:org.freedesktop.secrets | grep -q true
  do kill -0 $! || exit; sleep 0.02; done
  echo "$DBUS_SESSION_BUS_ADDRESS"
  exec cat`;

const START_TIMEOUT_MS = 30_000;
const KEPT_COMPLAINT = 1000;

interface KeyringOptions {
  /** Where its secrets stay; without it they go with the session. */
  readonly folder?: string;
  /** Ctrl+C doesn't reach it, so that its programs can still end in order. */
  readonly detached?: boolean;
}

export interface Keyring {
  /** The value for `DBUS_SESSION_BUS_ADDRESS`. */
  readonly address: string;
  stop(): Promise<void>;
}

/** A session bus with a keychain on it, apart from those of the desktop. */
export async function startKeyring({
  folder,
  detached = false,
}: KeyringOptions = {}): Promise<Keyring> {
  const home = await mkdtemp(join(tmpdir(), "orvanta-keyring-"));
  const secrets = folder ?? home;
  await mkdir(secrets, { recursive: true, mode: 0o700 });
  const rules = `--config-file=${join(import.meta.dirname, "session-bus.conf")}`;
  const session = spawn("dbus-run-session", [rules, "--", "sh", "-c", SESSION], {
    env: { ...process.env, HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: secrets },
    detached,
    stdio: ["pipe", "pipe", "pipe"],
  });
  let complaint = "";
  session.stderr.on("data", (text: Buffer) => {
    complaint = `${complaint}${text}`.slice(-KEPT_COMPLAINT);
  });
  const exit = once(session, "exit");
  const tooLate = setTimeout(() => session.kill(), START_TIMEOUT_MS);
  const [address] = await Promise.race([
    once(session.stdout, "data"),
    exit.then(async () => {
      // Its last words may arrive after its end.
      await sleep(100);
      throw new Error(`The keychain did not start.\n\n${complaint.trim()}`);
    }),
  ]).finally(() => clearTimeout(tooLate));
  return {
    address: String(address).trim(),
    async stop() {
      session.stdin.end();
      await exit;
      await rm(home, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

/** Gives this process and its children a keychain of their own; the answer ends it. */
export async function startKeyringSession(options?: KeyringOptions): Promise<() => Promise<void>> {
  if (process.platform !== "linux") return async () => {};
  const before = process.env.DBUS_SESSION_BUS_ADDRESS;
  const keyring = await startKeyring(options);
  process.env.DBUS_SESSION_BUS_ADDRESS = keyring.address;
  return () => {
    if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
    else process.env.DBUS_SESSION_BUS_ADDRESS = before;
    return keyring.stop();
  };
}

/** The process behind the keychain on a bus, for tests that freeze or kill it. */
export function keychainProcess(address = process.env.DBUS_SESSION_BUS_ADDRESS): number {
  const bus = "org.freedesktop.DBus";
  const question = [`${bus}.GetConnectionUnixProcessID`, "string:org.freedesktop.secrets"];
  return Number(ask(address, bus, "/", question).trim().split(/\s+/).at(-1));
}

/** Nobody is there to unlock it; the one that follows after its end is open. */
export function lockKeychain(address: string): void {
  const path = "/org/freedesktop/secrets";
  const request = ["org.freedesktop.Secret.Service.Lock", `array:objpath:${path}/collection/login`];
  ask(address, "org.freedesktop.secrets", path, request);
}

function ask(
  address: string | undefined,
  program: string,
  path: string,
  question: readonly string[],
): string {
  const how = [`--bus=${address}`, "--print-reply=literal", `--dest=${program}`, path];
  return execFileSync("dbus-send", [...how, ...question], { encoding: "utf8", stdio: "pipe" });
}
