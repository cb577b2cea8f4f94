import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { AccountHqSummary } from "../../shared/account.ts";
import { HQ_CREATION_FAILURE } from "../../shared/hq-creation-failure.ts";
import type { HqApproval, HqCreated, HqCreateProgress } from "../../shared/setup.ts";
import { type Failure, failureOf } from "../asking/ipc-error.ts";
import { tellLateChange } from "../asking/late-changes.ts";
import { api } from "../lib/api.ts";
import { track } from "../lib/usage.ts";

export type CreationStage = HqCreateProgress["stage"];
export type StageState = "pending" | HqCreateProgress["state"];

interface HqCreationState {
  readonly phase:
    | "checking"
    | "explain"
    | "explain-reuse"
    | "has-hqs"
    | "creating"
    | "ready"
    | "failed";
  /** The HQs that the account has already. */
  readonly gateways: readonly AccountHqSummary[];
  readonly progress: Readonly<Record<CreationStage, StageState>>;
  /** A trusted phone has to approve the HQ. */
  readonly approval: HqApproval | null;
  readonly startedAt: number;
  readonly failure: Failure | null;
  /** The stage that ran when the creation failed. */
  readonly failedStage: CreationStage | null;
  /** The keychain holds something of orvanta, so macOS may ask for permission. */
  readonly itemExists: boolean;
  readonly result: HqCreated | null;
}

export type HqCreate = HqCreationState & { readonly start: () => Promise<void> };

const STAGES = ["start", "register", "relay"] as const;
const NO_PROGRESS = { start: "pending", register: "pending", relay: "pending" } as const;

/**
 * The page's side of an HQ's creation. It begins by looking at what the account has already.
 * `onUnseenFailure` is told why it failed after its screen was left.
 */
export function useHqCreate(
  otherAccount = false,
  onUnseenFailure?: (error: string) => void,
): HqCreate {
  const [creation] = useState(() => createHqCreation(otherAccount, onUnseenFailure));
  useEffect(() => creation.enter(), [creation]);
  return { ...useStore(creation.state), start: creation.start };
}

function createHqCreation(otherAccount: boolean, onUnseenFailure?: (error: string) => void) {
  const state = createStore<HqCreationState>(() => ({
    phase: otherAccount ? "failed" : "checking",
    gateways: [],
    progress: NO_PROGRESS,
    approval: null,
    startedAt: 0,
    failure: otherAccount
      ? { sentence: HQ_CREATION_FAILURE.otherAccount, kind: "otherAccount" }
      : null,
    failedStage: null,
    itemExists: false,
    result: null,
  }));
  const { getState: get, setState: set } = state;
  const reported = new Set<string>();
  let showing = 0;

  async function checkAccount() {
    const shown = showing;
    const [listed, itemExists] = await Promise.all([
      api.hqAccountGateways().catch(() => null),
      api.hqKeychainItemExists().catch(() => true),
    ]);
    if (shown !== showing) return;
    const gateways = listed ?? [];
    set({ gateways, itemExists });
    const knowsThisMac = gateways.some(({ thisMac }) => thisMac);
    if (gateways.length > 0 && !knowsThisMac) set({ phase: "has-hqs" });
    else if (itemExists) set({ phase: knowsThisMac ? "explain-reuse" : "explain" });
    else await start();
  }

  async function start() {
    if (get().phase === "creating") return;
    const shown = showing;
    set({
      phase: "creating",
      progress: NO_PROGRESS,
      approval: null,
      startedAt: Date.now(),
      failure: null,
      failedStage: null,
    });
    const { result, failure } = await api.hqCreate().then(
      (result) => ({ result, failure: null }),
      (error) => ({ result: null, failure: failureOf(error) }),
    );
    if (shown !== showing) {
      tellLateChange();
      if (failure) onUnseenFailure?.(failure.sentence);
    } else if (failure) fail(failure);
    else set({ phase: "ready", result, approval: null });
  }

  function fail(failure: Failure) {
    const { progress } = get();
    const failedStage = STAGES.find((stage) => progress[stage] === "running") ?? null;
    set({ phase: "failed", failure, failedStage, approval: null });
    if (reported.has(failure.sentence)) return;
    reported.add(failure.sentence);
    track("setup_step", { step: "hq", result: "failed" });
  }

  function follow({ stage, state, approval }: HqCreateProgress) {
    if (get().phase !== "creating") return;
    set({ progress: { ...get().progress, [stage]: state }, approval: approval ?? null });
  }

  return {
    state,
    start,
    /** Follows the creation while its screen is shown; the answer ends that. */
    enter() {
      const stopFollowing = api.onHqCreateProgress(follow);
      if (get().phase === "checking") checkAccount();
      return () => {
        showing += 1;
        stopFollowing();
      };
    },
  };
}
