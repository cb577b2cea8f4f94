import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { isRecord, parseJson } from "../../../shared/records.ts";

/** Its files are in use, so nothing can move yet. */
export class OlderHqRunsError extends Error {
  constructor() {
    super(
      "An older orvanta HQ is still running. Quit it, then click Try again. If it runs as a background service, run: launchctl unload com.zelk.selfhost",
    );
  }
}

const LEGACY_MANAGEMENT_PORT = 9300;
const LEGACY_MISSES_FOR_GONE = 3;
const PATIENCE = { totalMs: 10_000, intervalMs: 500, answerMs: 1500 };

/**
 * Whether the HQ of the older version with this application folder still runs. One that is just
 * quitting, as after an update, gets some time for it.
 */
export async function isLegacyHqRunning(desktop: string, patience = PATIENCE): Promise<boolean> {
  const port = await recordedPort(desktop);
  const deadline = performance.now() + patience.totalMs;
  let misses = 0;
  while (true) {
    misses = (await isThere(port, patience.answerMs)) ? 0 : misses + 1;
    if (misses >= LEGACY_MISSES_FOR_GONE) return false;
    if (misses === 0 && performance.now() >= deadline) return true;
    await delay(patience.intervalMs);
  }
}

async function recordedPort(desktop: string): Promise<number> {
  const text = await readFile(join(desktop, "gateway-state.json"), "utf8").catch(() => "");
  const state = parseJson(text);
  const port = isRecord(state) && Number.isInteger(state.port) ? Number(state.port) : 0;
  return port >= 1 && port <= 65_535 ? port : LEGACY_MANAGEMENT_PORT;
}

/** An HQ that takes the connection and keeps silent is busy, and still works on its files. */
async function isThere(port: number, answerMs: number): Promise<boolean> {
  // At the top it would load all of Node's fetch before the first window.
  const { get } = await import("node:http");
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(answerMs);
    let isConnected = false;
    get(`http://127.0.0.1:${port}/health`, { agent: false, signal }, (answer) => {
      resolve(answer.statusCode === 200);
      answer.destroy();
    })
      .on("socket", (socket) =>
        socket.once("connect", () => {
          isConnected = true;
        }),
      )
      .on("error", () => resolve(isConnected && signal.aborted));
  });
}
