import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { MobileApiError } from "@orvanta/desktop/shared/hq-error.ts";
import type { Step } from "../agent/steps.ts";
import { wildcard } from "../lib/text.ts";
import { mistakeIn } from "./trial-form.ts";
/** What "trial.json" in the data folder makes this HQ do; the README tells how to use it. */
export interface Trial {
  /** It does no more than any HQ has to. */
  readonly plain?: boolean;
  /** How many times faster the agent speaks, works and waits. */
  readonly speed?: number;
  /** How far the clock of routines and daily limits is ahead. */
  readonly clockAheadMs?: number;
  readonly scenarios?: Readonly<Record<string, readonly Step[]>>;
  readonly http?: readonly HttpFault[];
  readonly commands?: readonly CommandFault[];
  readonly frames?: FrameFaults;
  readonly process?: ProcessFaults;
}

interface Fault {
  /** How often it happens; without it, always. */
  readonly times?: number;
  /** What it waits for before anything else. */
  readonly delayMs?: number;
  /** Until the file is changed. */
  readonly hold?: boolean;
}

export interface HttpFault extends Fault {
  /** "GET /agents"; "*" stands for any characters. */
  readonly route: string;
  /** Breaks the connection instead of answering. */
  readonly drop?: boolean;
  /** Runs the route and then breaks the connection: the change is made, and nobody hears of it. */
  readonly loseAnswer?: boolean;
  readonly status?: number;
  readonly body?: unknown;
  readonly contentType?: string;
  /** Laid over the real answer. */
  readonly change?: Readonly<Record<string, unknown>>;
}

export interface CommandFault extends Fault {
  /** The type of the client's frame: "message", "subscribe_conversation", "hello"... */
  readonly type: string;
  readonly ignore?: boolean;
  /** The socket stays open and reads nothing more, not even a ping. */
  readonly fallSilent?: boolean;
  readonly refuse?: MobileApiError;
  readonly close?: { readonly code: number; readonly reason?: string };
}

export interface FrameFaults {
  /** Numbers of sequenced frames that are left out once, the first time they are sent live. */
  readonly skip?: readonly number[];
  /** Closes the socket right after the frame with this number, once. */
  readonly closeAfter?: { readonly seq: number; readonly code: number; readonly reason?: string };
}

export interface ProcessFaults {
  readonly startDelayMs?: number;
  /** Ends at the start, before it listens. */
  readonly exitCode?: number;
  readonly ignoreShutdown?: boolean;
}

export interface Trials {
  readonly current: () => Trial;
  /** Resolves when the fault has waited. */
  wait(fault: Fault): Promise<void>;
  /** The first fault that fits, counted. */
  takeHttp(method: string, path: string): HttpFault | undefined;
  takeCommand(type: string): CommandFault | undefined;
  takeSkip(seq: number): boolean;
  takeClose(seq: number): FrameFaults["closeAfter"];
}

/** Reads the file again whenever it changes, so that a test can turn things on and off. */
export function createTrials(dataDir: string): Trials {
  const path = join(dataDir, "trial.json");
  let version = "";
  let trial: Trial = {};
  let used = new Map<unknown, number>();

  const current = (): Trial => {
    const stat = statSync(path, { throwIfNoEntry: false, bigint: true });
    const found = stat ? `${stat.mtimeNs}:${stat.ino}:${stat.size}` : "";
    if (found === version) return trial;
    version = found;
    used = new Map();
    try {
      trial = stat ? JSON.parse(readFileSync(path, "utf8")) : {};
      const mistake = mistakeIn(trial);
      if (mistake) throw new Error(`${mistake} makes no sense`);
    } catch (error) {
      console.error("[trial] trial.json can't be read:", error);
      trial = {};
    }
    return trial;
  };

  const take = <T extends Fault>(faults: readonly T[] = [], fits: (fault: T) => boolean) => {
    const fault = faults.find((one) => fits(one) && (used.get(one) ?? 0) < (one.times ?? Infinity));
    if (fault) used.set(fault, (used.get(fault) ?? 0) + 1);
    return fault;
  };
  const once = (key: unknown): boolean => {
    const first = !used.has(key);
    used.set(key, 1);
    return first;
  };

  return {
    current,
    async wait({ delayMs = 0, hold = false }) {
      const before = current();
      if (delayMs > 0) await delay(delayMs);
      while (hold && current() === before) await delay(20);
    },
    takeHttp: (method, path) =>
      take(current().http, ({ route }) => wildcard(route).test(`${method} ${path}`)),
    takeCommand: (type) => take(current().commands, (fault) => fault.type === type),
    takeSkip: (seq) => (current().frames?.skip?.includes(seq) ?? false) && once(`skip ${seq}`),
    takeClose(seq) {
      const close = current().frames?.closeAfter;
      return close?.seq === seq && once(close) ? close : undefined;
    },
  };
}
