/*
 * Checks that a backup can be copied into the data folder of an HQ that is running and taking new
 * chats. A real HQ process is started again each time it ends, and requests are repeated until one
 * succeeds, so the test needn't know when the process is down. Chats from before the backup and
 * from after the restore have to be there at the end, and those made in between have to be gone.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { cpSync, existsSync, mkdtempSync, readFileSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { test } from "vitest";
import { BEARERS } from "../testing/test-hq.ts";

/** An HQ that is started again whenever it ends, as the application does it. */
function keepRunning(dataDir: string) {
  let child: ChildProcess;
  let isWanted = true;
  let starts = 0;
  const start = () => {
    starts += 1;
    child = spawn(
      process.execPath,
      [join(import.meta.dirname, "../index.ts"), "--data-dir", dataDir],
      {
        stdio: ["ignore", "inherit", "inherit"],
        env: {
          ...process.env,
          ORVANTA_HQ_TOKEN: BEARERS.management,
          ORVANTA_HQ_CHAT_TOKEN: BEARERS.chat,
        },
      },
    );
    // The flag is read at the moment of the exit, so stop has to clear it before the kill.
    child.once("exit", () => isWanted && setTimeout(start, 200));
  };
  start();
  const kill = async (signal: NodeJS.Signals) => {
    const ended = once(child, "exit");
    child.kill(signal);
    await ended;
  };
  return {
    starts: () => starts,
    kill,
    async stop() {
      isWanted = false;
      // For a child that has already ended no exit event would come any more, and the wait in kill
      // would never end.
      if (child.exitCode === null && !child.signalCode) await kill("SIGKILL");
    },
  };
}

/** Answers once the HQ has acknowledged it. */
async function ask<Body>(
  dataDir: string,
  method: string,
  path: string,
  body?: object,
): Promise<Body> {
  for (;;) {
    try {
      // Read anew in each round, since a restarted HQ may listen on another port.
      const { managementPort } = JSON.parse(readFileSync(join(dataDir, "ports.json"), "utf8"));
      const answer = await fetch(`http://127.0.0.1:${managementPort}${path}`, {
        method,
        headers: { authorization: `Bearer ${BEARERS.management}` },
        ...(body && { body: JSON.stringify(body) }),
      });
      if (answer.ok) return (await answer.json()) as Body;
    } catch {
      // It is just being started.
    }
    await sleep(20);
  }
}

const inPlace = (from: string, to: string) => cpSync(from, to);
/**
 * The copy is completed under another name, and the rename then swaps it in as one step.
 */
const asNewFile = (from: string, to: string) => {
  cpSync(from, `${to}.new`);
  renameSync(`${to}.new`, to);
};

const WAYS = [
  ["over the old files", ["hq.db", "hq.db-wal"], inPlace],
  ["its log first", ["hq.db-wal", "hq.db"], asNewFile],
] as const;

// Windows lets nobody replace a file that is open.
test.concurrent.for(process.platform === "win32" ? WAYS.slice(0, 1) : WAYS)(
  "a backup is put back while chats go on: %s",
  async ([, files, putBack], { expect, onTestFinished }) => {
    const dataDir = mkdtempSync(join(tmpdir(), "hq-restore-"));
    const backup = `${dataDir}-backup`;
    const hq = keepRunning(dataDir);
    onTestFinished(async () => {
      await hq.stop();
      for (const folder of [dataDir, backup]) rmSync(folder, { recursive: true });
    });
    const [agent] = await ask<{ id: string }[]>(dataDir, "GET", "/agents");
    const newChat = async () => {
      // Built once per chat, so the repeats in ask carry the same requestId, which is unique among
      // the conversations.
      const request = { agentId: agent?.id, requestId: randomUUID() };
      return (await ask<{ id: string }>(dataDir, "POST", "/conversations", request)).id;
    };
    const chats = async () => {
      const page = await ask<{ items: { id: string }[] }>(
        dataDir,
        "GET",
        "/conversations?limit=1000",
      );
      return page.items.map(({ id }) => id);
    };

    const early = [await newChat()];
    // So that the database and its log both hold some.
    await sleep(2500);
    early.push(await newChat(), await newChat());
    cpSync(dataDir, backup, { recursive: true });
    await sleep(2500);
    const later = [await newChat(), await newChat()];

    for (const file of files) {
      putBack(join(backup, file), join(dataDir, file));
      // Nobody waits for its answer before the next file.
      void newChat();
      await sleep(1500);
    }
    const afterwards = [await newChat(), await newChat()];
    // Killed without a chance to tidy up, so what the restarted HQ lists has to come from the
    // files.
    await hq.kill("SIGKILL");
    const kept = await chats();
    // The chats started in the loop may or may not have been kept, so only the known ones are
    // asked for.
    expect(kept).toEqual(expect.arrayContaining([...early, ...afterwards]));
    for (const id of later) expect(kept).not.toContain(id);
    // The check below needs the files to itself: SQLite removes the shared memory file when the
    // last connection closes.
    await hq.stop();
    const database = new DatabaseSync(join(dataDir, "hq.db"));
    expect(database.prepare("PRAGMA integrity_check").all()).toEqual([{ integrity_check: "ok" }]);
    database.close();
    expect(existsSync(join(dataDir, "hq.db-shm"))).toBe(false);
  },
);
