import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { MOBILE_CONTRACT_VERSION } from "@orvanta/desktop/shared/chat-frames.ts";
import type { HqHealth, HqIdentity, RuntimeStatus } from "@orvanta/desktop/shared/hq.ts";
import manifest from "../../package.json" with { type: "json" };
import type { Routes } from "../http/routes.ts";

export function processRoutes(hq: {
  readonly startedAt: string;
  readonly identity: HqIdentity;
  readonly relayUrl: string | null;
  /** Beyond those of the chat. */
  readonly capabilities: readonly string[];
  readonly activeRuns: () => number;
  readonly onShutdown: () => void;
}): Routes {
  const { startedAt, identity, relayUrl, activeRuns, onShutdown } = hq;
  const health: HqHealth = {
    status: "healthy",
    startedAt,
    pid: process.pid,
    version: manifest.version,
    build: programHash(),
    contractVersion: MOBILE_CONTRACT_VERSION,
    apiVersion: 1,
    capabilities: ["chat-archive-v1", "cancel-step-v1", "images-10-v1", ...hq.capabilities],
  };
  return {
    "GET /health": () => health,
    "GET /identity": () => identity,
    "GET /runtime/status": (): RuntimeStatus => ({
      execution: { activeCanonicalTurns: activeRuns(), activeLegacyTurns: 0 },
      relay: { connection: relayUrl ? "disconnected" : "disabled" },
    }),
    "POST /lifecycle/shutdown": () => {
      // The answer goes out first.
      setTimeout(onShutdown, 50);
      return {};
    },
  };
}

/** The program is one file. By its hash the application knows whether it was built anew since. */
const programHash = (): string =>
  createHash("sha256")
    .update(readFileSync(import.meta.filename))
    .digest("hex");
