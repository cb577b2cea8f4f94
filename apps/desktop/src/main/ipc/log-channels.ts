import { existsSync } from "node:fs";
import { bridge } from "../../shared/bridge-contract.ts";
import { readLogTail } from "../log/log-tail.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

const DEFAULT_TAIL = 500;

export function registerLogChannels(
  channels: ChannelRegistry,
  deps: { kmLog: string; hqLog: string; hqFolder: string; showInFolder: (path: string) => void },
): void {
  const logOf = (source: unknown) => (source === "km" ? deps.kmLog : deps.hqLog);

  channels.handle(bridge.logsRead, (source, tailLines = DEFAULT_TAIL) =>
    readLogTail(logOf(source), tailLines).catch(() => `No ${source} logs found yet.`),
  );
  channels.handle(bridge.logsPaths, () => ({
    km: deps.kmLog,
    gateway: deps.hqLog,
    dataDir: deps.hqFolder,
  }));
  // An HQ that never started has no log; the application's own says why.
  channels.handle(bridge.logsReveal, (which) =>
    deps.showInFolder(existsSync(logOf(which)) ? logOf(which) : deps.kmLog),
  );
}
