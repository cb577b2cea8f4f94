import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { vi } from "vitest";
import { type Hq, startHq } from "../../../../../hq/src/hq.ts";
import { readLaunchOptions } from "../../../../../hq/src/process/launch-options.ts";
import { createTrials, type Trial } from "../../../../../hq/src/trials/trial-file.ts";
import type { DesktopSettings } from "../../../shared/settings.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import type { LocalHq } from "../active-hq/active-hq.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { patience } from "./patience.ts";

export const SECRETS = { management: "management-secret", chat: "chat-secret" };

export interface DevelopmentHq {
  /** The HQ as the supervisor offers it; the chat token can be made wrong. */
  local(tokens?: { readonly chat: string }): LocalHq;
  /** Faults and scenarios from now on. */
  play(trial: Trial): Promise<void>;
  requests(): Promise<readonly LoggedRequest[]>;
  close(): void;
}

export interface LoggedRequest {
  readonly method?: string;
  readonly path?: string;
  readonly status?: number | "broken off";
  readonly body?: unknown;
  readonly frame?: Readonly<Record<string, unknown>>;
}

/** A whole HQ in this process, in a folder of its own. */
export async function startDevelopmentHq(dataDir: string): Promise<DevelopmentHq> {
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
    local: ({ chat } = SECRETS) => ({
      ports: async () => ({ managementPort: hq.managementPort, channelPort: hq.channelPort }),
      managementToken: async () => SECRETS.management,
      chatToken: async () => chat,
      client,
    }),
    play: (trial) => writeFile(join(dataDir, "trial.json"), JSON.stringify(trial)),
    requests: async () =>
      (await readFile(join(dataDir, "requests.jsonl"), "utf8"))
        .trim()
        .split("\n")
        .map((line) => JSON.parse(line)),
    close() {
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
      current = { ...current, ...(patch as DesktopSettings) };
    },
  };
}

export interface Page {
  readonly push: PushToPage;
  /** All events so far, in order. */
  readonly events: readonly { readonly channel: string; readonly args: readonly unknown[] }[];
  /** What a channel has brought, each event's first value. */
  on<T>(channel: string): readonly T[];
  until(condition: () => boolean): Promise<void>;
}

/** The page's end of the pushes. */
export function createPage(): Page {
  const events: { channel: string; args: readonly unknown[] }[] = [];
  return {
    push: ({ channel }, ...args) => void events.push({ channel, args }),
    events,
    on: <T>(channel: string) =>
      events.filter((event) => event.channel === channel).map(({ args }) => args[0] as T),
    until: (condition) => vi.waitUntil(condition, patience).then(() => undefined),
  };
}
