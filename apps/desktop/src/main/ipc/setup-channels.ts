import { bridge } from "../../shared/bridge-contract.ts";
import type { RecoveryResult, SetupFacts, SetupStatus } from "../../shared/setup.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerSetupIpcHandlers(
  channels: ChannelRegistry,
  deps: {
    readStatus: () => Promise<SetupStatus>;
    /** `afterHq`: the wizard is past the HQ's creation, so the HQ may be asked. */
    readFacts: (afterHq: boolean) => Promise<SetupFacts>;
    markCompleted: () => Promise<void>;
    /** Starts the local HQ and connects the chat; fails with a sentence. */
    ensureHq: () => Promise<void>;
    recoverStore: () => Promise<RecoveryResult>;
    keychainItemExists: (account?: string) => Promise<boolean>;
  },
): void {
  channels.handle(bridge.setupStatus, deps.readStatus);
  channels.handle(bridge.setupFacts, (options) => deps.readFacts(options?.afterHq === true));
  channels.handle(bridge.setupCompleteLater, deps.markCompleted);
  channels.handle(bridge.setupEnsureGateway, deps.ensureHq);
  channels.handle(bridge.secretStoreRecover, deps.recoverStore);
  channels.handle(bridge.hqKeychainItemExists, (account) =>
    deps.keychainItemExists(typeof account === "string" && account ? account : undefined),
  );
}
