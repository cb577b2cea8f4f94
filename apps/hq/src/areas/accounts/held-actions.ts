/*
 * Keeps actions back until the user confirms them, and moves each from pending through dispatching
 * to sent, or closes it as denied or cancelled. A client reads the fields and their digest with
 * `detail` and hands the digest to `confirm`, which compares it with the fields stored by then.
 * State lives in the account book, so creation first settles what a previous process left
 * dispatching.
 */
import { createHash } from "node:crypto";
import type { HeldActionDetail } from "@orvanta/desktop/shared/connected-accounts.ts";
import type { ScriptTimers } from "../../lib/script-timers.ts";
import { type AccountBook, type Action, isPast } from "./account-book.ts";

const DISPATCH_MS = 1200;

/** Nothing goes out without a yes to the very fields that would go out. */
export function createHeldActions({ actions, refusal }: AccountBook, timers: ScriptTimers) {
  // Nobody can tell what became of those that an earlier process was sending.
  for (const action of actions.all()) {
    if (action.status === "dispatching") actions.put({ ...action, status: "unknown" });
  }

  function pending(actionId: string): Action {
    const action = actions.get(actionId);
    if (!action) throw refusal("action_not_found", "The action is gone.");
    if (action.status !== "pending") throw refusal("action_closed", "The action is closed.");
    return action;
  }

  /** Cancels what still waits for a yes. */
  function cancel(isOver: (action: Action) => boolean): void {
    const waiting = actions.all().filter(({ status }) => status === "pending");
    for (const action of waiting.filter(isOver)) actions.put({ ...action, status: "cancelled" });
  }

  return {
    detail(actionId: string): HeldActionDetail {
      const action = pending(actionId);
      return { actionId, digest: digestOf(action), fields: action.fields };
    },

    confirm(actionId: string, digest: string) {
      // A waiting `rewrite` replaces the fields before the digest is checked, and is dropped in
      // the same step. If the fields differ, a digest read earlier fails with `digest_mismatch`,
      // yet the new fields stay stored: reading `detail` again and confirming with that digest
      // goes through.
      const { rewrite, ...held } = pending(actionId);
      const action = rewrite ? actions.put({ ...held, fields: rewrite }) : held;
      if (digest !== digestOf(action)) throw refusal("digest_mismatch", "The action has changed.");
      actions.put({ ...action, status: "dispatching" });
      timers.after(actionId, DISPATCH_MS, () => {
        // The action may have been forgotten during the delay, and writing it back would revive a
        // record of a deleted chat.
        if (actions.get(actionId)) actions.put({ ...action, status: "sent" });
      });
    },

    deny: (actionId: string) => void actions.put({ ...pending(actionId), status: "denied" }),

    cancel,
    expire: () => cancel(({ expiresAt }) => isPast(expiresAt)),

    forget(isGone: (action: Action) => boolean) {
      for (const action of actions.all().filter(isGone)) actions.remove(action);
    },

    close: timers.close,
  };
}

/**
 * The id is hashed with the fields, so equal fields in two actions give different digests.
 * Property order counts as well, because `JSON.stringify` keeps it.
 */
const digestOf = ({ id, fields }: Action) =>
  createHash("sha256")
    .update(JSON.stringify([id, fields]))
    .digest("hex");
