import { globSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { vi } from "vitest";
import { kill, runningProcesses } from "../../../../tools/system/processes.ts";
import type { RunningApp } from "./app.ts";
import { playTrial } from "./hq-trial.ts";

/** The process ids of the HQs that serve from one application's data folder, or a user's home. */
export const runningHqs = (data: string): number[] =>
  globSync(join(data, "{orvanta,.orvanta}/*/ports.json")).flatMap((file) => {
    const { pid } = JSON.parse(readFileSync(file, "utf8"));
    // An old file may name a process that has long become someone else's.
    return isHqOf(data, pid) ? [pid] : [];
  });

/** A new process takes over what lies in the HQ's folder. */
export async function restartHq({ api }: Pick<RunningApp, "api">): Promise<void> {
  const { hqId } = await api.gatewayGetHqVersion();
  await api.gatewayRestart(hqId);
}

/** It forgets all that it knew, and stays who it is. */
export async function emptyHq({ api, control, home }: RunningApp): Promise<void> {
  playTrial(home.data, { process: { forget: true } });
  const [pid] = runningHqs(home.data);
  if (!pid) return restartHq({ api });
  const announced = () => globSync(join(home.data, "orvanta/*/ports.json")).map(inode).join();
  const before = announced();
  process.kill(pid, "SIGUSR2");
  await vi.waitUntil(() => announced() !== before, { interval: 10, timeout: 30_000 });
  // The application trusts no connection from before a sleep.
  await control.power("resume");
}

const inode = (file: string) => statSync(file).ino;

/** HQs outlive their application, but not their test; one that is just starting has no file yet. */
export async function endHqs(data: string): Promise<void> {
  for (const { pid } of runningProcesses().filter(({ pid }) => isHqOf(data, pid))) {
    kill(pid);
    while (isHqOf(data, pid)) await sleep(20);
  }
}

function isHqOf(data: string, pid: number): boolean {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").includes(`--data-dir\0${data}`);
  } catch {
    return false; // It has ended.
  }
}
