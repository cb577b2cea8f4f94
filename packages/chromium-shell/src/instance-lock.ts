import { accessSync, constants, mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { socketPath } from "./socket-path.ts";

/** What a later start hands to the instance that runs already. */
export interface Start {
  argv: string[];
  workingDirectory: string;
  additionalData: unknown;
}

export interface InstanceLock {
  release(): void;
}

const SOCKET = "instance.socket";
const ATTEMPTS = 100;
const PAUSE_MS = 50;

/**
 * Claims the folder for this process; gives nothing while another one holds it. A lock on a database
 * file is taken at once, and the system lets go of it however the process ends.
 */
export function claimFolder(
  folder: string,
  onStart: (start: Start) => void,
): InstanceLock | undefined {
  const database = openLock(folder);
  try {
    database.exec("BEGIN EXCLUSIVE");
  } catch {
    database.close();
    return undefined;
  }
  const server = receiveStarts(folder, onStart);
  return {
    release() {
      server.close();
      database.close();
    },
  };
}

/** The browser needs the folder too, so without it no window could say what is wrong. */
function openLock(folder: string): DatabaseSync {
  try {
    mkdirSync(folder, { recursive: true });
    const file = join(folder, "instance.lock");
    const database = new DatabaseSync(file);
    // Another account's opens too, but only to be read.
    for (const path of [folder, file]) accessSync(path, constants.W_OK);
    return database;
  } catch (error) {
    console.error(`Nothing can be kept in ${folder}: ${(error as Error).message}`);
    process.exit(1);
  }
}

function receiveStarts(folder: string, onStart: (start: Start) => void): Server {
  const server = createServer({ allowHalfOpen: true }, async (socket) => {
    socket.on("error", () => {});
    const message = await text(socket).catch(() => "");
    if (message) onStart(JSON.parse(message));
    socket.end();
  });
  rmSync(join(folder, SOCKET), { force: true });
  server.listen(socketPath(join(folder, SOCKET)));
  server.unref();
  return server;
}

/** Tells the instance that holds the folder of this start; it may have only just begun itself. */
export async function announceStart(folder: string, start: Start) {
  const path = socketPath(join(folder, SOCKET));
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    if (await deliver(path, JSON.stringify(start))) return;
    await sleep(PAUSE_MS);
  }
}

async function deliver(path: string, message: string) {
  try {
    const socket = connect(path);
    socket.end(message);
    // The other side closes once it has read everything.
    await text(socket);
    return true;
  } catch {
    return false;
  }
}
