import {
  ACCOUNTS_CHANGED_EVENT,
  type AccountService,
  type ConnectedAccount,
  type ConnectedAccountsSnapshot,
  type HeldAction,
  type HeldActionDetail,
  type SignInAttempt,
} from "@orvanta/desktop/shared/connected-accounts.ts";
import { Failure } from "../../failure.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";

export interface Account extends Pick<ConnectedAccount, "id" | "serviceId" | "label" | "address"> {
  /** What it is while no sign-in runs for it; "signing_in" before its first has succeeded. */
  readonly status: string;
  /** The agent that found its sign-in expired. */
  readonly noticed?: {
    readonly agentId: string;
    readonly conversationId: string;
    readonly at: string;
  };
}

export interface Attempt extends SignInAttempt {
  readonly ticket: string;
  readonly expiresAt: string;
}

export interface Action extends HeldAction, Pick<HeldActionDetail, "fields"> {
  readonly agentId: string;
  /** What the fields become just before the first yes arrives. */
  readonly rewrite?: HeldActionDetail["fields"];
}

const EVERYWHERE = ["loopback", "app-scheme"];

export const SERVICES: readonly AccountService[] = [
  { id: "postbox", title: "Postbox", capabilityId: "email", redirects: EVERYWHERE },
  { id: "daybook", title: "Daybook", capabilityId: "calendar", redirects: EVERYWHERE },
  { id: "jotter", title: "Jotter", capabilityId: "notes", redirects: ["app-scheme"] },
];

const CAPABILITIES = [
  { id: "email", title: "Email" },
  { id: "calendar", title: "Calendar" },
  { id: "notes", title: "Notes" },
];

export type AccountBook = ReturnType<typeof openAccountBook>;

/** The accounts with their sign-ins and held actions. Whatever is written raises the cursor. */
export function openAccountBook({ database, settings, events }: HqCore) {
  const cursor = () => settings.get("accountsCursor", 0);

  function table<Item extends { readonly id: string }>(
    kind: string,
    chatOf?: (item: Item) => string | undefined,
  ) {
    const records = openRecords<Item>(database, kind);
    const changed = (item: Item) => {
      settings.set("accountsCursor", cursor() + 1);
      events.send(ACCOUNTS_CHANGED_EVENT, { cursor: cursor() });
      // What needs the user has no event of its own.
      const conversationId = chatOf?.(item);
      if (conversationId) events.send("conversation:changed", { conversationId });
      return item;
    };
    return {
      all: records.all,
      get: records.get,
      put: (item: Item) => changed(records.put(item.id, item)),
      remove(item: Item) {
        records.remove(item.id);
        changed(item);
      },
    };
  }

  const accounts = table<Account>("account", ({ noticed }) => noticed?.conversationId);
  const attempts = table<Attempt>("sign-in-attempt");
  const actions = table<Action>("held-action", ({ conversationId }) => conversationId);
  const running = () => attempts.all().filter(({ phase }) => phase !== "ended");

  function shown({ noticed: _noticed, ...account }: Account): ConnectedAccount {
    const attempt = running().find(({ accountId }) => accountId === account.id);
    if (!attempt) return { ...account, allowed: allowedFor(account.status) };
    const status = account.status === "signing_in" ? "signing_in" : "signing_in_again";
    return { ...account, status, attemptId: attempt.id, allowed: ["cancel_sign_in", "remove"] };
  }

  const snapshot = (): ConnectedAccountsSnapshot => ({
    cursor: cursor(),
    serverTime: new Date().toISOString(),
    services: SERVICES,
    capabilities: CAPABILITIES,
    accounts: accounts.all().map(shown),
    attempts: attempts
      .all()
      .map(({ id, accountId, phase, end }) => ({ id, accountId, phase, end })),
    actions: actions
      .all()
      .map(({ fields: _fields, rewrite: _rewrite, agentId: _agentId, ...action }) => action),
  });

  const refusal = (reason: string, sentence: string) =>
    new Failure("validation_failed", sentence, { details: { reason, snapshot: snapshot() } });

  return { accounts, attempts, actions, running, shown, snapshot, refusal };
}

function allowedFor(status: string): string[] {
  if (status === "removed_revoke_unconfirmed") return ["dismiss"];
  return status === "needs_reauth" || status === "blocked" ? ["reconnect", "remove"] : ["remove"];
}

export const addressFor = ({ label, serviceId }: Pick<Account, "label" | "serviceId">): string =>
  `${label.toLowerCase().replace(/\W+/g, "") || "me"}@${serviceId}.example`;

export const inMinutes = (minutes: number): string =>
  new Date(Date.now() + minutes * 60_000).toISOString();

export const isPast = (time: string): boolean => Date.parse(time) <= Date.now();
