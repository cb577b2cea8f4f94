import { globSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { MobileApiError } from "@orvanta/desktop/shared/hq-error.ts";
import {
  anyRecord,
  anything,
  exactly,
  flag,
  ifGiven,
  number,
  type Read,
  type Reader,
  readAs,
  text,
  wholeList,
} from "@orvanta/desktop/shared/reader.ts";
import { parseJson } from "@orvanta/desktop/shared/records.ts";
import type { Step } from "../agent/steps.ts";
import { wildcard } from "../lib/text.ts";

const fault = {
  /** How often it happens; without it, always. */
  times: ifGiven(number),
  /** What it waits for before anything else. */
  delayMs: ifGiven(number),
  /** Until the file is changed. */
  hold: ifGiven(flag),
};
type Fault = Partial<Pick<HttpFault, keyof typeof fault>>;

export type HttpFault = Read<typeof httpFault>;
const httpFault = exactly({
  ...fault,
  /** "GET /agents"; "*" stands for any characters. */
  route: text,
  /** Breaks the connection instead of answering. */
  drop: ifGiven(flag),
  /** Runs the route and then breaks the connection: the change is made, and nobody hears of it. */
  loseAnswer: ifGiven(flag),
  status: ifGiven(number),
  body: anything,
  contentType: ifGiven(text),
  /** Laid over the real answer. */
  change: ifGiven(anyRecord),
});

type CommandFault = Read<typeof commandFault>;
const commandFault = exactly({
  ...fault,
  /** The type of the client's frame: "message", "subscribe_conversation", "hello"... */
  type: text,
  ignore: ifGiven(flag),
  /** The socket stays open and reads nothing more, not even a ping. */
  fallSilent: ifGiven(flag),
  refuse: ifGiven(anyRecord as Reader<unknown> as Reader<MobileApiError>),
  close: ifGiven(exactly({ code: number, reason: ifGiven(text) })),
});

/** What "trial.json" in the data folder makes this HQ do; the README tells how to use it. */
export type Trial = Read<typeof trial>;
const trial = exactly({
  /** It does no more than any HQ has to. */
  plain: ifGiven(flag),
  /** How many times faster the agent speaks, works and waits. */
  speed: ifGiven(number),
  /** How far the clock of routines and daily limits is ahead. */
  clockAheadMs: ifGiven(number),
  scenarios: ifGiven(anyRecord as Reader<Record<string, readonly Step[]>>),
  http: ifGiven(wholeList(httpFault)),
  commands: ifGiven(wholeList(commandFault)),
  frames: ifGiven(
    exactly({
      /** Numbers of sequenced frames that are left out once, the first time they are sent live. */
      skip: ifGiven(wholeList(number)),
      /** Closes the socket right after the frame with this number, once. */
      closeAfter: ifGiven(exactly({ seq: number, code: number, reason: ifGiven(text) })),
    }),
  ),
  process: ifGiven(
    exactly({
      startDelayMs: ifGiven(number),
      /** Ends at the start, before it listens. */
      exitCode: ifGiven(number),
      ignoreShutdown: ifGiven(flag),
      /** Starts without all that it knew, and without this file. */
      forget: ifGiven(flag),
    }),
  ),
});

/** Who it is stays. */
export function forgetAll(dataDir: string): void {
  const known = "{hq.db*,agents.json,requests.jsonl,trial.json,workspaces}";
  for (const name of globSync(known, { cwd: dataDir })) {
    rmSync(join(dataDir, name), { recursive: true, force: true });
  }
}

export type Trials = ReturnType<typeof createTrials>;

/** Reads the file again whenever it changes, so that a test can turn things on and off. */
export function createTrials(dataDir: string) {
  const path = join(dataDir, "trial.json");
  let version = "";
  let known: Trial = {};
  let used = new Map<unknown, number>();

  const current = (): Trial => {
    const stat = statSync(path, { throwIfNoEntry: false, bigint: true });
    const found = stat ? `${stat.mtimeNs}:${stat.ino}:${stat.size}` : "";
    if (found === version) return known;
    version = found;
    used = new Map();
    known = {};
    if (stat) {
      const read = readAs("trial.json", parseJson(readFileSync(path, "utf8")), trial);
      if (read) known = read;
      else console.error("[trial] trial.json makes no sense, and counts for nothing");
    }
    return known;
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
    /** Resolves when the fault has waited. */
    async wait({ delayMs = 0, hold = false }: Fault): Promise<void> {
      const before = current();
      if (delayMs > 0) await delay(delayMs);
      while (hold && current() === before) await delay(20);
    },
    /** The first fault that fits, counted. */
    takeHttp: (method: string, path: string): HttpFault | undefined =>
      take(current().http, ({ route }) => wildcard(route).test(`${method} ${path}`)),
    takeCommand: (type: string): CommandFault | undefined =>
      take(current().commands, (fault) => fault.type === type),
    takeSkip: (seq: number): boolean =>
      (current().frames?.skip?.includes(seq) ?? false) && once(`skip ${seq}`),
    takeClose(seq: number) {
      const close = current().frames?.closeAfter;
      return close?.seq === seq && once(close) ? close : undefined;
    },
  };
}
