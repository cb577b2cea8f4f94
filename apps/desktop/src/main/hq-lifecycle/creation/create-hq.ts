import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import type { HqCreated, HqCreateProgress } from "../../../shared/setup.ts";
import type { ControlPlaneClient } from "../../account/control-plane-client.ts";
import type { KeychainStore } from "../keychain/keychain-store.ts";
import type { GuardedHq } from "../supervisor/local-hq.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";
import { createHqRunner } from "./creation-run.ts";
import { type AccountHqs, runHqStages } from "./creation-stages.ts";
import { enrollGateway } from "./register-hq.ts";
import { restartWithRelay } from "./restart-with-relay.ts";

export interface HqCreationDeps {
  /** The folder's id, under which the keychain keeps the HQ's secrets. */
  readonly folderId: string;
  readonly hq: Pick<GuardedHq, "start" | "restart">;
  readonly keychain: Pick<KeychainStore, "getIssuedGateway" | "setIssuedGateway">;
  /** Whether the HQ was registered, found out without a question to the user. */
  readonly isRegistered: () => Promise<boolean>;
  readonly getUnissuedHqId: () => Promise<string>;
  readonly readLocalLabel: () => Promise<string>;
  readonly getAccountToken: () => Promise<string | null>;
  readonly listAccountHqs: () => Promise<AccountHqs | null>;
  readonly controlPlane: Pick<ControlPlaneClient, "createGateway">;
  readonly registerWebChatToken: (gatewayId: string) => Promise<void>;
  readonly onRegistered: () => void;
  readonly refreshChat: () => Promise<void>;
  readonly push: (progress: HqCreateProgress) => void;
}

/** Makes the local HQ one of the signed-in account; fails with one sentence for the user. */
export function createHqCreation(deps: HqCreationDeps): () => Promise<HqCreated> {
  const { folderId, hq, keychain } = deps;

  const create = async (emit: (progress: HqCreateProgress) => void): Promise<HqCreated> => {
    if (!(await deps.getAccountToken())) throw new Error(HQ_CREATION_FAILURE.signedOut);
    const isIssued = await deps.isRegistered().catch(failInWords);
    const issued = isIssued ? await keychain.getIssuedGateway(folderId).catch(failInWords) : null;
    const [unissuedHqId, displayName, accountHqs] = await Promise.all([
      deps.getUnissuedHqId(),
      deps.readLocalLabel(),
      deps.listAccountHqs(),
    ]);
    const created = { hqId: issued?.gatewayId ?? unissuedHqId, displayName };
    await runHqStages(
      {
        hqId: created.hqId,
        isIssued,
        accountHqs,
        start: hq.start,
        register: (onApproval) =>
          enrollGateway(
            {
              ...deps,
              startHq: hq.start,
              saveIssuedGateway: (identity) => keychain.setIssuedGateway(folderId, identity),
            },
            created,
            onApproval,
          ),
        restart: () => restartWithRelay(hq),
      },
      emit,
    );
    await deps.refreshChat().catch((error: unknown) => {
      console.error("[hq] chat refresh after HQ creation failed:", error);
    });
    return created;
  };
  return createHqRunner(create, deps.push);
}

function failInWords(error: unknown): never {
  console.error("[hq-create] the keychain failed:", error);
  throw new Error(describeHqStartError(error), { cause: error });
}
