import type { AccountHqSummary } from "../../shared/account.ts";
import { KnownFailure } from "../../shared/known-failure.ts";
import { oneByOne } from "../../shared/one-by-one.ts";
import { AccountUnreachableError, ControlPlaneError } from "../lib/failures.ts";
import { quietDelay, quietTimeout } from "../lib/timers.ts";
import { type ConfiguredHqDeps, configuredHqId } from "./configured-hq.ts";
import type { ControlPlaneClient } from "./control-plane-client.ts";

export interface AccountHqsDeps extends ConfiguredHqDeps {
  readonly client: ControlPlaneClient;
  readonly getToken: () => Promise<string | null>;
  /** Writes the name of the HQ configured here where the application reads it. */
  readonly saveLocalName: (displayName: string, options: { isSent: boolean }) => Promise<void>;
  /** The local name, if the account has yet to hear of it. */
  readonly readUnsentName: () => Promise<string | null>;
}

/** After this time a rename goes on without the account's answer. */
const PATIENCE_MS = 3000;
const SEND_NAME_AGAIN_MS = 30_000;

/** "unknown" while signed out, and when the account can't be asked. */
export type HqOwnership = "unknown" | "account" | "other-account";

export type AccountHqs = ReturnType<typeof createAccountHqs>;

/** The HQs that are registered with the user's account. */
export function createAccountHqs(deps: AccountHqsDeps) {
  const { client, getToken } = deps;

  const read = async (): Promise<AccountHqSummary[] | null> => {
    if (!(await getToken())) return null;
    const gateways = await client.listGateways();
    return gateways.map(({ gatewayId, displayName, hqVersion, status, createdAt }) => ({
      gatewayId,
      displayName,
      hqVersion,
      status,
      createdAt,
    }));
  };

  /** Nothing while signed out, and when the list can't be read. */
  const list = async (): Promise<AccountHqSummary[] | null> => {
    try {
      return await read();
    } catch (error) {
      console.warn("[hq] could not list the account HQs:", error);
      return null;
    }
  };

  const listOrFail = async (): Promise<AccountHqSummary[]> => {
    const hqs = await read().catch((cause: unknown) => {
      throw new Error("Could not load your account HQs. Try again.", { cause });
    });
    if (!hqs) throw signInForHqs();
    return hqs;
  };

  const inTurn = oneByOne();
  /** A name that is slow on its way must not arrive after a newer one. */
  const sendInTurn = oneByOne();

  /** Answers whether the account has taken the name: not while it is away. Fails when it refuses. */
  async function sendName(displayName: string): Promise<boolean> {
    const issued = await deps.getIssuedGateway();
    if (!issued) throw new Error("Enrol this HQ first.");
    const send = () => client.updateGatewayDisplayName(issued.gatewayId, displayName);
    const sending = sendInTurn(send).then(
      () => true,
      (error: unknown) => {
        if (!isAccountAway(error)) throw error;
        return false;
      },
    );
    return Promise.race([sending, quietDelay(PATIENCE_MS).then(() => false)]);
  }

  let cancelRetry = () => {};
  const retryLater = () => {
    cancelRetry();
    cancelRetry = quietTimeout(sendKeptName, SEND_NAME_AGAIN_MS);
  };

  /** Never fails: a name that the account refuses stays on this computer only. */
  const sendKeptName = (): Promise<void> =>
    inTurn(async () => {
      const displayName = await deps.readUnsentName();
      // While signed out there is nothing to send: the next sign-in calls this again.
      if (displayName === null || !(await getToken())) return;
      const isSettled = await sendName(displayName).catch((error: unknown) => {
        console.warn("[hq] the account did not take the name of this HQ:", error);
        return true;
      });
      if (isSettled) await deps.saveLocalName(displayName, { isSent: true });
      else retryLater();
    }).catch((error: unknown) => console.warn("[hq] the HQ's name could not be sent:", error));

  return {
    list,
    sendKeptName,

    /** Whose account an HQ is registered with. */
    async ownerOf(gatewayId: string): Promise<HqOwnership> {
      const hqs = await list();
      if (!hqs) return "unknown";
      return hqs.some((hq) => hq.gatewayId === gatewayId) ? "account" : "other-account";
    },

    /** The active ones, with the HQ configured here marked. */
    async listActive(options: { strict: boolean }): Promise<AccountHqSummary[]> {
      const hqs = options.strict ? await listOrFail() : ((await list()) ?? []);
      const thisMacId = await (options.strict ? configuredHqId(deps) : deps.getUnissuedHqId());
      return hqs
        .filter(({ status }) => status === "active")
        .map((hq) => ({ ...hq, thisMac: hq.gatewayId === thisMacId }));
    },

    async isThisHqRemoved(): Promise<boolean> {
      const issued = await deps.getIssuedGateway();
      const hqs = issued && (await list());
      return !!hqs?.some((hq) => hq.gatewayId === issued?.gatewayId && hq.status === "revoked");
    },

    /** While the account can't be reached, the name is kept here and sent later. */
    renameThisHq: (displayName: string): Promise<void> =>
      inTurn(async () => {
        const isSent = await sendName(displayName);
        await deps.saveLocalName(displayName, { isSent });
        if (!isSent) retryLater();
      }),
  };
}

/** While its sign-in service is away, the account can't tell who asks, and answers 401. */
const isAccountAway = (error: unknown): boolean =>
  error instanceof AccountUnreachableError ||
  (error instanceof ControlPlaneError && (error.status >= 500 || error.status === 401));

export const signInForHqs = (): KnownFailure =>
  new KnownFailure("Sign in to manage your account HQs.", "signedOut");
