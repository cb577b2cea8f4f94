import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as delay } from "node:timers/promises";
import { promisify } from "node:util";

export interface KeyringSession {
  /** What a program needs in its environment to find this keychain. */
  readonly env: { readonly DBUS_SESSION_BUS_ADDRESS?: string };
  close(): Promise<void>;
}

/**
 * An unlocked system keychain of one's own, empty and gone after `close`: on Linux a message bus
 * with a Secret Service on it. Other systems have only the user's own, which the tests keep apart
 * by the service name.
 */
export async function startKeyringSession(): Promise<KeyringSession> {
  if (process.platform !== "linux") return { env: {}, close: async () => undefined };

  const folder = await mkdtemp(join(tmpdir(), "orvanta-keyring-"));
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const [address] = await Promise.race([
    once(createInterface({ input: bus.stdout }), "line") as Promise<[string]>,
    once(bus, "exit").then(() => Promise.reject(new Error("dbus-daemon ended at once"))),
  ]);
  const env = { DBUS_SESSION_BUS_ADDRESS: address };
  const keyring = spawn(
    "gnome-keyring-daemon",
    ["--foreground", "--unlock", "--components=secrets"],
    {
      env: { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder, ...env },
      stdio: ["pipe", "ignore", "ignore"],
    },
  );
  keyring.stdin.end("test");
  const killAll = () => {
    keyring.kill();
    bus.kill();
  };
  process.once("exit", killAll);
  const close = async () => {
    process.off("exit", killAll);
    const ended = Promise.all([keyring, bus].map(exited));
    killAll();
    await ended;
    await rm(folder, { recursive: true, force: true });
  };

  try {
    await untilServed(env);
  } catch (error) {
    await close();
    throw error;
  }
  return { env, close };
}

/** A client that comes too early makes the bus start a second, locked keychain. */
async function untilServed(env: KeyringSession["env"]): Promise<void> {
  const deadline = Date.now() + 10_000;
  while (Date.now() < deadline) {
    const { stdout } = await promisify(execFile)(
      "dbus-send",
      [
        "--session",
        "--print-reply=literal",
        "--dest=org.freedesktop.DBus",
        "/",
        "org.freedesktop.DBus.NameHasOwner",
        "string:org.freedesktop.secrets",
      ],
      { env: { ...process.env, ...env } },
    );
    if (stdout.includes("true")) return;
    await delay(20);
  }
  throw new Error("the keychain did not start");
}

async function exited(program: ChildProcess): Promise<void> {
  if (program.exitCode === null && program.signalCode === null) await once(program, "exit");
}

// As a command: runs the given command inside such a session.
if (import.meta.main) {
  const [command, ...args] = process.argv.slice(2);
  if (!command) throw new Error("usage: keyring-session.ts <command> [argument...]");
  const session = await startKeyringSession();
  const child = spawn(command, args, {
    stdio: "inherit",
    env: { ...process.env, ...session.env },
  });
  const [code] = (await once(child, "exit")) as [number | null];
  await session.close();
  process.exitCode = code ?? 1;
}
