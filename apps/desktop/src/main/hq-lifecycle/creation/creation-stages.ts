import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import type { HqApproval, HqCreateProgress } from "../../../shared/setup.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";
import { describeRegistrationError } from "./registration-failure.ts";

export type AccountHqs = readonly { readonly gatewayId: string; readonly status: string }[];

export interface CreationStages {
  readonly hqId: string;
  /** The HQ has a relay identity on this computer. */
  readonly isIssued: boolean;
  /** The account's HQs, removed ones included; null when nobody can tell. */
  readonly accountHqs: AccountHqs | null;
  readonly start: () => Promise<unknown>;
  readonly register: (onApproval: (approval: HqApproval) => void) => Promise<void>;
  /** Brings the HQ up with its new relay identity. */
  readonly restart: () => Promise<unknown>;
}

/** Starts the HQ, registers it with the account and connects it to its relay. */
export async function runHqStages(
  stages: CreationStages,
  emit: (progress: HqCreateProgress) => void,
): Promise<void> {
  const { hqId, accountHqs } = stages;
  const active = (accountHqs ?? []).filter(({ status }) => status === "active");
  const others = active.filter(({ gatewayId }) => gatewayId !== hqId);
  const isRegistered = others.length < active.length;
  assertOwnHq(stages, isRegistered);

  emit({ stage: "start", state: "running" });
  await stages.start().catch((error: unknown) => {
    console.error("[hq-create] start failed:", error);
    throw new Error(describeHqStartError(error), { cause: error });
  });
  emit({ stage: "start", state: "done" });

  emit({ stage: "register", state: "running" });
  // An identity that never got here comes again, and only to the HQ that the account knows by its key.
  if (!isRegistered || !stages.isIssued) {
    const onApproval = (approval: HqApproval) =>
      emit({ stage: "register", state: "running", approval });
    await stages.register(onApproval).catch((error: unknown) => {
      console.error("[hq-create] register failed:", error);
      throw new Error(describeRegistrationError(error, others.length), { cause: error });
    });
  }
  emit({ stage: "register", state: "done" });

  emit({ stage: "relay", state: "running" });
  await stages.restart().catch((error: unknown) => {
    console.warn(
      "[hq-create] HQ registration is saved, but restart or health check failed. Retry starting HQ to reconnect.",
    );
    throw new Error(describeHqStartError(error), { cause: error });
  });
  emit({ stage: "relay", state: "done" });
}

/** The account and this computer must agree on whose HQ it is. A removed one may register again. */
function assertOwnHq({ hqId, isIssued, accountHqs }: CreationStages, isRegistered: boolean): void {
  if (isRegistered || !isIssued) return;
  if (!accountHqs) throw new Error(HQ_CREATION_FAILURE.registerFailed);
  if (!accountHqs.some(({ gatewayId }) => gatewayId === hqId)) {
    throw new Error(HQ_CREATION_FAILURE.otherAccount);
  }
}
