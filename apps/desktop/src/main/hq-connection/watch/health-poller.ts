import type { GatewayStatus, HqHealth } from "../../../shared/hq.ts";
import type { ConnectorStatusChange } from "../../../shared/integrations.ts";
import { createLatest } from "../../../shared/latest.ts";
import { HqAnswerLostError } from "../../lib/failures.ts";
import { inBackground } from "../../lib/in-background.ts";
import {
  type GatewayManagementClient,
  PATIENTLY,
} from "../management/gateway-management-client.ts";
import { listenToHqs } from "../wires/wires.ts";
import { type ConnectorHq, createConnectorWatch } from "./connector-watch.ts";

const INTERVAL_MS = 5000;
/** A healthy HQ that nobody looks at is only asked every sixth time, and only whether it lives. */
const UNSEEN_BEATS = 6;

type HqClient = Pick<GatewayManagementClient, "health"> & ConnectorHq;

/** Asks the active HQ for its health, over and over. */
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
}) {
  let status: GatewayStatus = "starting";
  let startedAt: string | undefined;
  let isMissed = false;
  const polls = createLatest();
  let connectors = createConnectorWatch(deps.onConnector);
  let timer: NodeJS.Timeout | undefined;

  const apply = (next: GatewayStatus, health?: HqHealth, wasMissed = false) => {
    const isOtherHq =
      next === "healthy" && startedAt !== undefined && health?.startedAt !== startedAt;
    if (health) startedAt = health.startedAt;
    const isBack = next === "healthy" && wasMissed;
    if (isBack) isMissed = false;
    const hasChanged = next !== status || isOtherHq || isBack;
    status = next;
    if (hasChanged) deps.onStatus(next, health);
    deps.onPoll(next);
  };

  /** Polls may overlap: an answer that a newer one overtook is dropped. */
  const poll = async () => {
    const asked = polls.begin();
    const wasMissed = isMissed;
    const hqs = listenToHqs();
    try {
      const client = await deps.getClient();
      const answer = await client?.health(PATIENTLY);
      if (!asked.isNews()) return;
      apply(answer?.status === "healthy" ? "healthy" : "unhealthy", answer, wasMissed);
      if (!client || !deps.isSeen()) return;
      // Callers wait for the HQ's health only, and it may take long to tell of its connectors.
      inBackground(connectors.look(client), "[km] could not tell of the connectors:");
    } catch (error) {
      // On a busy connection only this one answer may be late, and the HQ is there.
      const isOnlyLate =
        status === "healthy" && error instanceof HqAnswerLostError && hqs.isThere();
      if (asked.isNews() && !isOnlyLate) apply("unhealthy");
    }
  };

  const stop = () => {
    clearInterval(timer);
    timer = undefined;
    polls.outdate();
    connectors.stop();
  };

  const beat = () => {
    clearInterval(timer);
    let unseen = 0;
    timer = setInterval(() => {
      unseen = deps.isSeen() || status !== "healthy" || isMissed ? 0 : unseen + 1;
      if (unseen % UNSEEN_BEATS === 0) void poll();
    }, INTERVAL_MS);
  };

  const start = () => {
    stop();
    connectors = createConnectorWatch(deps.onConnector);
    beat();
  };

  return {
    /** "starting" until the HQ was first asked. */
    get status(): GatewayStatus {
      return status;
    },
    start,
    /** Out of turn; does nothing unless it has been started. */
    pollNow: async () => {
      if (timer) await poll();
    },
    /** A page has met an HQ that was away: it is told of the return, also where no poll missed the HQ. */
    noteAbsence(): void {
      // The next poll comes late enough for anybody to read why something failed.
      if (!isMissed && timer) beat();
      isMissed = true;
    },
    /** Another one is asked from now on. */
    forgetHq(): void {
      status = "starting";
      startedAt = undefined;
      // What the last HQ still answers no longer counts.
      if (timer) start();
    },
    forgetConnector: (name: string) => connectors.forget(name),
    stop,
  };
}
