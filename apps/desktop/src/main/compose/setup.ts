import { readHasAiProviderCredential } from "../hq-connection/management/provider-catalog.ts";
import { connectToRelay } from "../hq-lifecycle/creation/create-hq.ts";
import { readHqMeta } from "../hq-lifecycle/data-home/hq-meta.ts";
import { hqDir } from "../hq-lifecycle/data-home/paths.ts";
import { issuedGatewayProbeAccounts } from "../hq-lifecycle/keychain/accounts.ts";
import { readSetupFacts } from "../hq-lifecycle/setup/setup-facts.ts";
import { resolveSetupStatus } from "../hq-lifecycle/setup/setup-status.ts";
import { HqUpdateFailedError } from "../hq-lifecycle/supervisor/operation.ts";
import { describeHqStartError } from "../hq-lifecycle/supervisor/start-error.ts";
import type { Services } from "./services.ts";

/** The first run: what is done of it, and what the main window shows first. */
export function createSetupServices(
  deps: Pick<
    Services,
    "home" | "localHq" | "connection" | "account" | "watch" | "recovery" | "tray"
  >,
) {
  const { home, localHq, account, recovery } = deps;
  const { mode, keychainItemProbe } = home.secrets;
  const { activeHq } = deps.connection;

  /** On macOS a look at the secrets themselves would ask the user for permission. */
  const wouldAsk = process.platform === "darwin" && mode === "keychain";
  const isIssued = async (hqId: string) => {
    const found = await Promise.all(
      issuedGatewayProbeAccounts(hqId).map((name) => keychainItemProbe(name).catch(() => false)),
    );
    return found.every(Boolean);
  };
  const isRegistered = async () => {
    if (!wouldAsk) return (await account.getIssuedGateway()) !== null;
    // An older version's HQ may still have it under names that nobody looks for here.
    await home.olderData.takeRelayIdentity();
    return isIssued(home.folder.hqId);
  };

  /** The id by which the account knows the HQ: an older version's HQ now has a folder of another id. */
  const readAccountHqId = async () => {
    const mayLook = !wouldAsk || (await home.setup.isCompleted());
    const issued = (await recovery.checkedHq()) ?? (mayLook && (await account.getIssuedGateway()));
    return issued ? issued.gatewayId : account.getUnissuedHqId();
  };

  /** The screen of a failed start has no other button than "Try again". */
  const startOrRestart = () =>
    localHq.hq.start().catch((error: Error) => {
      if (error.cause instanceof HqUpdateFailedError) return localHq.hq.restart();
      throw error;
    });

  return {
    isRegistered,
    /** The id by which an account knows the HQ of a folder; null if it was never registered. */
    async accountIdOf(hqId: string) {
      const { ownedAs = null } = (await readHqMeta(hqDir(hqId))) ?? {};
      if (wouldAsk && !(await home.setup.isCompleted())) {
        return (await isIssued(hqId)) ? hqId : ownedAs;
      }
      return (await localHq.keychain.getIssuedGateway(hqId))?.gatewayId ?? ownedAs;
    },
    keychainItemExists: keychainItemProbe,
    recoverStore: recovery.recover,

    async readStatus() {
      const status = await resolveSetupStatus({
        ...localHq,
        recovery,
        completion: home.setup,
        // A window that is opened or loaded anew needn't wait for an HQ that ended.
        hq: async () => (await localHq.hq.bringBack()) ?? activeHq.client(),
      });
      // The waiting screen has no button for it, and only the start of a local HQ arms the retry.
      if (status.state === "waiting-secure-storage") localHq.keychainRetry.arm();
      return status;
    },

    readFacts: (afterHq: boolean) =>
      readSetupFacts({
        isSignedIn: async () => (await account.getToken()) !== null,
        isRegistered: async () => (await recovery.checkedHq()) !== null || isRegistered(),
        readMeta: () => readHqMeta(home.folder.dir),
        async hasCredential() {
          const mayAskHq = process.platform !== "darwin" || (afterHq && (await isRegistered()));
          const hq = mayAskHq ? await activeHq.runningClient() : null;
          return hq !== null && readHasAiProviderCredential(hq);
        },
        async findInAccount() {
          if (wouldAsk && !(await account.getToken())) return null;
          const [hqId, gateways] = await Promise.all([
            readAccountHqId(),
            account.getToken().then((token) => (token ? account.client.listGateways() : null)),
          ]);
          return gateways ? gateways.find(({ gatewayId }) => gatewayId === hqId) : null;
        },
        isCompleted: home.setup.isCompleted,
        hasTray: deps.tray.exists,
      }),

    async ensureHq() {
      if (home.olderData.blocked !== null) {
        await home.olderData.retryBlockedMove();
        await deps.tray.refreshLabel();
      }
      try {
        await startOrRestart();
        await connectToRelay(localHq.hq, isRegistered);
        await deps.watch.refreshChat();
      } catch (error) {
        throw describeHqStartError(error);
      }
    },
  };
}
