import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { type Hq, startHq } from "../../../../../hq/src/hq.ts";
import { readLaunchOptions } from "../../../../../hq/src/process/launch-options.ts";
import { createTrials, type Trial } from "../../../../../hq/src/trials/trial-file.ts";
import type { DesktopSettings } from "../../../shared/settings.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { patience } from "./patience.ts";

/**
 * The HQ is started with these same values, so the default `local()` matches it. Passing another
 * `chat` spoils only the chat token, while management calls still succeed.
 */
export const SECRETS = { management: "management-secret", chat: "chat-secret" };

interface LoggedRequest {
  readonly method?: string;
  readonly path?: string;
  readonly status?: number | "broken off";
  readonly body?: unknown;
  readonly frame?: Readonly<Record<string, unknown>>;
}

export type DevelopmentHq = Awaited<ReturnType<typeof startDevelopmentHq>>;

/** A whole HQ in this process, in a folder of its own. */
export async function startDevelopmentHq(dataDir: string) {
  const hq: Hq = await startHq({
    options: readLaunchOptions(["--data-dir", dataDir]),
    bearers: SECRETS,
    trials: createTrials(dataDir),
    onShutdown: () => undefined,
  });
  const url = `http://127.0.0.1:${hq.managementPort}`;
  let isOpen = true;
  const client = async () => new GatewayManagementClient(url, SECRETS.management);
  return {
    /** The HQ as the supervisor offers it; the chat token can be made wrong. */
    local: ({ chat }: { readonly chat: string } = SECRETS) => ({
      ports: async () => ({ managementPort: hq.managementPort, channelPort: hq.channelPort }),
      managementToken: async () => SECRETS.management,
      chatToken: async () => chat,
      client,
    }),
    /** Faults and scenarios from now on. */
    play: (trial: Trial) => writeFile(join(dataDir, "trial.json"), JSON.stringify(trial)),
    // Reads the file anew at each call, one JSON value per line. `trim` drops the final newline,
    // which would otherwise leave an empty last line that `JSON.parse` rejects. A missing or empty
    // log makes the promise reject.
    requests: async (): Promise<readonly LoggedRequest[]> =>
      (await readFile(join(dataDir, "requests.jsonl"), "utf8"))
        .trim()
        .split("\n")
        .map((line) => JSON.parse(line)),
    close() {
      // The flag makes a second `close` harmless, so a test may close the HQ itself before its
      // cleanup does.
      if (isOpen) hq.close();
      isOpen = false;
    },
  };
}

export function memorySettings(settings: DesktopSettings = {}): Pick<SettingsStore, "get" | "set"> {
  let current = settings;
  return {
    get: async () => current,
    async set(patch) {
      // Merges at the top level only: a nested value in the patch replaces the old one whole. The
      // result is a new object, so settings handed out earlier don't change.
      current = { ...current, ...(patch as DesktopSettings) };
    },
  };
}

export type Page = ReturnType<typeof createPage>;

/** The page's end of the pushes. */
export function createPage() {
  const events: { channel: string; args: readonly unknown[] }[] = [];
  // Keeps just the channel's name from the first argument, which is what `on` compares with.
  const push: PushToPage = ({ channel }, ...args) => void events.push({ channel, args });
  return {
    push,
    /** All events so far, in order. */
    events,
    /** What a channel has brought, each event's first value. */
    on: <T>(channel: string) =>
      events.filter((event) => event.channel === channel).map(({ args }) => args[0] as T),
    // Checks the condition again and again, and rejects if it still doesn't hold when the time in
    // `patience` is up.
    until: (condition: () => boolean) => vi.waitUntil(condition, patience).then(() => undefined),
  };
}
