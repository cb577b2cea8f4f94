import { type AccountHqSummary, SIGN_IN_FOR_HQS_MESSAGE } from "../../shared/account.ts";
import type { ControlPlaneClient } from "./control-plane-client.ts";
import { configuredHqId, type ThisMacDeps } from "./this-mac.ts";

export interface AccountHqsDeps extends ThisMacDeps {
  readonly client: ControlPlaneClient;
  readonly getToken: () => Promise<string | null>;
  /** Writes the name of the HQ configured here where the application reads it. */
  readonly saveLocalName: (displayName: string) => Promise<void>;
}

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
    if (!hqs) throw new Error(SIGN_IN_FOR_HQS_MESSAGE);
    return hqs;
  };

  return {
    list,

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

    async renameThisHq(displayName: string): Promise<void> {
      const issued = await deps.getIssuedGateway();
      if (!issued) throw new Error("Enrol this HQ first.");
      await client.updateGatewayDisplayName(issued.gatewayId, displayName);
      await deps.saveLocalName(displayName);
    },
  };
}
