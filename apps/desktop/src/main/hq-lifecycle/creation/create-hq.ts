import { creationFailure } from "../../../shared/known-failure.ts";
import type { HqCreated, HqCreateProgress } from "../../../shared/setup.ts";
import type { GuardedHq } from "../supervisor/local-hq.ts";
import { describeHqStartError } from "../supervisor/start-error.ts";
import { createHqRunner } from "./creation-run.ts";
import type { RegisterHq } from "./register-hq.ts";
import { describeRegistrationError } from "./registration-failure.ts";

/** Removed ones included. */
type AccountHqs = readonly { readonly gatewayId: string; readonly status: string }[];

export interface HqCreationDeps {
  readonly hq: Pick<GuardedHq, "start" | "restart">;
  /** Whether the HQ was registered, found out without a question to the user. */
  readonly isRegistered: () => Promise<boolean>;
  readonly getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  readonly getUnissuedHqId: () => Promise<string>;
  readonly readLocalLabel: () => Promise<string>;
  readonly getAccountToken: () => Promise<string | null>;
  /** Null when nobody can tell. */
  readonly listAccountHqs: () => Promise<AccountHqs | null>;
  readonly registerHq: RegisterHq;
  readonly refreshChat: () => Promise<void>;
  readonly push: (progress: HqCreateProgress) => void;
}

type Emit = (progress: HqCreateProgress) => void;

/** Makes the local HQ one of the signed-in account; fails with one sentence for the user. */
export function createHqCreation(deps: HqCreationDeps): () => Promise<HqCreated> {
  const create = async (emit: Emit): Promise<HqCreated> => {
    if (!(await deps.getAccountToken())) throw creationFailure("signedOut");
    const isIssued = await deps.isRegistered().catch(failInWords);
    const issued = isIssued ? await deps.getIssuedGateway().catch(failInWords) : null;
    const [unissuedHqId, displayName, accountHqs] = await Promise.all([
      deps.getUnissuedHqId(),
      deps.readLocalLabel(),
      deps.listAccountHqs(),
    ]);
    const created = { hqId: issued?.gatewayId ?? unissuedHqId, displayName };
    if (isIssued) assertOwnHq(created.hqId, accountHqs);
    await runHqStages(deps, created, isIssued, accountHqs ?? [], emit);
    await deps.refreshChat();
    return created;
  };
  return createHqRunner(create, deps.push);
}

/** The account and this computer must agree on whose HQ it is. A removed one may register again. */
function assertOwnHq(hqId: string, accountHqs: AccountHqs | null): void {
  if (!accountHqs) throw creationFailure("registerFailed");
  if (!accountHqs.some(({ gatewayId }) => gatewayId === hqId)) {
    throw creationFailure("otherAccount");
  }
}

const FAILED_STAGE = {
  start: "start failed:",
  register: "register failed:",
  relay:
    "HQ registration is saved, but restart or health check failed. Retry starting HQ to reconnect.",
};

/** Starts the HQ, registers it with the account and connects it to its relay. */
async function runHqStages(
  deps: HqCreationDeps,
  created: HqCreated,
  isIssued: boolean,
  accountHqs: AccountHqs,
  emit: Emit,
): Promise<void> {
  const { hq } = deps;
  const active = accountHqs.filter(({ status }) => status === "active");
  const others = active.filter(({ gatewayId }) => gatewayId !== created.hqId);

  async function run(
    stage: keyof typeof FAILED_STAGE,
    work: () => Promise<unknown>,
    describe: (error: unknown) => Error = describeHqStartError,
  ): Promise<void> {
    emit({ stage, state: "running" });
    await work().catch((error: unknown) => {
      console.error(`[hq-create] ${FAILED_STAGE[stage]}`, error);
      throw describe(error);
    });
    emit({ stage, state: "done" });
  }

  await run("start", hq.start);
  await run(
    "register",
    async () => {
      // An identity that never got here comes again, and only to the HQ that the account knows by its key.
      if (isIssued && others.length < active.length) return;
      await deps.registerHq(created, (approval) =>
        emit({ stage: "register", state: "running", approval }),
      );
    },
    (error) => describeRegistrationError(error, others.length),
  );
  // With the identity that it has by now it finds its relay.
  await run("relay", hq.restart);
}

function failInWords(error: unknown): never {
  console.error("[hq-create] the keychain failed:", error);
  throw describeHqStartError(error);
}

/** An HQ that was registered, and then left before that restart, goes on without its relay. */
export async function connectToRelay(
  hq: Pick<GuardedHq, "running" | "restart">,
  isRegistered: () => Promise<boolean>,
): Promise<void> {
  const status = await (await hq.running())?.runtimeStatus().catch(() => null);
  if (status?.relay?.connection === "disabled" && (await isRegistered())) await hq.restart();
}
