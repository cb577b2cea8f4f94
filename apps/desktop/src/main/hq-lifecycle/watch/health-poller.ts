import type { GatewayStatus, HqHealth } from "../../../shared/hq.ts";
import type { ConnectorStatusChange } from "../../../shared/integrations.ts";
import { createLatest } from "../../../shared/latest.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { inBackground } from "../../lib/in-background.ts";

const INTERVAL_MS = 5000;
/** A healthy HQ that nobody looks at is only asked every sixth time, and only whether it lives. */
const UNSEEN_BEATS = 6;

type HqClient = Pick<GatewayManagementClient, "health" | "listMcpServers">;

/** Asks the active HQ for its health, over and over. */
export interface GatewayPoller {
  /** "starting" until the first poll. */
  readonly status: GatewayStatus;
  start(): void;
  /** Out of turn; does nothing unless it has been started. */
  pollNow(): Promise<void>;
  /** The page has changed its sign-in: what it is now is told anew, and what it was before no more. */
  forgetConnector(name: string): void;
  stop(): void;
}

export function createGatewayPoller(deps: {
  /** None when there is no HQ to ask; never starts one. */
  readonly getClient: () => Promise<HqClient | null>;
  /** Whether a page that shows all this can be seen. */
  readonly isSeen: () => boolean;
  /** For each change, and when another HQ answers in place of the one before. */
  readonly onStatus: (status: GatewayStatus, health?: HqHealth) => void;
  readonly onConnector: (change: ConnectorStatusChange) => void;
  /** For every poll. */
  readonly onPoll: (status: GatewayStatus) => void;
}): GatewayPoller {
  let status: GatewayStatus = "starting";
  let startedAt: string | undefined;
  let running: ReturnType<typeof run> | undefined;

  const apply = (next: GatewayStatus, health?: HqHealth) => {
    const isOtherHq =
      next === "healthy" && startedAt !== undefined && health?.startedAt !== startedAt;
    if (health) startedAt = health.startedAt;
    const hasChanged = next !== status || isOtherHq;
    status = next;
    if (hasChanged) deps.onStatus(next, health);
    deps.onPoll(next);
  };

  /** Polls may overlap: an answer that a newer one overtook is dropped. */
  const run = () => {
    const connectors = createConnectorWatch(deps.onConnector);
    const health = createLatest();
    const lists = createLatest();
    let stopped = false;

    const followConnectors = async (client: HqClient) => {
      const listed = lists.begin();
      const list = await connectors.read(client);
      if (list && !stopped && listed.isNews()) connectors.report(list);
    };
    const poll = async () => {
      const asked = health.begin();
      try {
        const client = await deps.getClient();
        const answer = await client?.health();
        if (stopped || !asked.isNews()) return;
        apply(answer?.status === "healthy" ? "healthy" : "unhealthy", answer);
        if (!client || !deps.isSeen()) return;
        // The HQ may take its time for them, and whoever waits for a poll asks only for its health.
        inBackground(followConnectors(client), "[km] could not tell of the connectors:");
      } catch {
        if (!stopped && asked.isNews()) apply("unhealthy");
      }
    };
    let unseen = 0;
    const timer = setInterval(() => {
      unseen = deps.isSeen() || status !== "healthy" ? 0 : unseen + 1;
      if (unseen % UNSEEN_BEATS === 0) void poll();
    }, INTERVAL_MS);
    return {
      poll,
      forgetConnector(name: string) {
        lists.outdate();
        connectors.forget(name);
      },
      stop() {
        stopped = true;
        clearInterval(timer);
      },
    };
  };

  const stop = () => {
    running?.stop();
    running = undefined;
  };

  return {
    get status() {
      return status;
    },
    start() {
      stop();
      running = run();
    },
    pollNow: async () => running?.poll(),
    forgetConnector: (name) => running?.forgetConnector(name),
    stop,
  };
}

function createConnectorWatch(onChange: (change: ConnectorStatusChange) => void) {
  const known = new Map<string, string>();
  let isFailing = false;

  return {
    forget: (name: string) => known.delete(name),

    /** An unreadable list says nothing about the HQ's health, and is logged once. */
    async read(client: HqClient) {
      try {
        const list = await client.listMcpServers();
        isFailing = false;
        return list;
      } catch (error) {
        if (!isFailing) {
          console.warn(`[km] connector status poll failed: ${errorMessage(error)}`);
        }
        isFailing = true;
        return undefined;
      }
    },

    report(list: Awaited<ReturnType<HqClient["listMcpServers"]>>) {
      const listed = new Map(list.map(({ name, status }) => [name, status]));
      for (const [serverName, status] of listed) {
        if (known.get(serverName) === status) continue;
        known.set(serverName, status);
        onChange({ serverName, status });
      }
      for (const serverName of [...known.keys()].filter((name) => !listed.has(name))) {
        known.delete(serverName);
        onChange({ serverName, status: "removed" });
      }
    },
  };
}
