import type {
  AccountCommandAnswer,
  AccountOperation,
  AccountRefusal,
  ConnectedAccountsSnapshot,
  HeldActionDetail,
} from "../../shared/connected-accounts.ts";
import { createLatest } from "../../shared/latest.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { draftKey, keepDraft, readDraft } from "../drafts/drafts.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { withoutKey } from "../lib/without.ts";
import {
  accepted,
  type FollowedSignIn,
  isConnected,
  refusalText,
  type SignInOperation,
  type SignInRequest,
  settled,
} from "./account-sign-in.ts";
import { settle } from "./settle.ts";

type AccountChange = Exclude<AccountOperation, SignInOperation>;
export type ActionAnswer = Extract<AccountOperation, { type: "confirm_action" | "deny_action" }>;

const UNREAD = {
  snapshot: null as ConnectedAccountsSnapshot | null,
  /** What to add to this computer's clock to get the HQ's. */
  serverOffset: 0,
  /** The HQ knows no accounts. */
  missing: false,
  readError: null as string | null,
  rowError: null as { readonly accountId: string; readonly message: string } | null,
  signIn: null as FollowedSignIn | null,
  /** The account whose command is on its way; one at a time. */
  busy: null as string | null,
  /** The answers on their way, by action. They outlive the card, which can't answer twice. */
  answering: {} as Readonly<Record<string, ActionAnswer["type"]>>,
};

const POLL_MS = 2000;

/** Only its own request opens the page of a sign-in again, so that is kept until the sign-in ends. */
const openSignInKey = () => draftKey("hq", "account sign-in");

export const useConnectedAccountsStore = createHqStoreWith(UNREAD, (set, get) => {
  let poll: ReturnType<typeof setTimeout> | undefined;
  const latest = createLatest();

  function take(snapshot: ConnectedAccountsSnapshot | null | undefined) {
    const held = get().snapshot;
    if (!snapshot || (held && !isNewer(snapshot, held))) return;
    const serverOffset = Date.parse(snapshot.serverTime) - Date.now();
    set({ snapshot, missing: false, serverOffset });
  }

  function settlePoll() {
    clearTimeout(poll);
    const { signIn: shown, snapshot } = get();
    const followed = shown ?? readDraft<FollowedSignIn | null>(openSignInKey(), null);
    const signIn = followed && settled(followed, snapshot, Date.now());
    if (signIn !== shown) set({ signIn });
    if (signIn?.phase === "sending") return;
    const isOpen = signIn?.phase === "open";
    keepDraft(openSignInKey(), isOpen ? signIn : undefined);
    if (isOpen) poll = setTimeout(load, POLL_MS);
  }

  const ask = (operation: AccountOperation, requestId: string = crypto.randomUUID()) =>
    api.connectedAccountsCommand({ requestId, operation });

  /** A call that fails counts as a refusal without a reason. */
  async function answerTo(asked: Promise<AccountCommandAnswer>): Promise<AccountCommandAnswer> {
    try {
      const answer = await asked;
      take(answer.ok ? answer.result.snapshot : answer.error?.details.snapshot);
      return answer;
    } catch (failure) {
      return { ok: false, status: 0, error: null, message: ipcErrorMessage(failure) };
    }
  }

  /** `say` is told why it takes longer. */
  function change(operation: AccountChange, say: (reason: string) => void) {
    const look = async () => {
      const snapshot = await api.connectedAccountsGet();
      take(snapshot);
      return snapshot && isDone(operation, snapshot) && { ok: true as const, result: { snapshot } };
    };
    return answerTo(
      untilKnown(
        settle(() => ask(operation), look),
        say,
      ),
    );
  }

  async function load(): Promise<void> {
    const reading = latest.begin();
    try {
      const snapshot = await api.connectedAccountsGet();
      take(snapshot);
      if (reading.isNews()) set({ missing: snapshot === null, readError: null });
    } catch (failure) {
      if (reading.isNews()) set({ readError: ipcErrorMessage(failure) });
    }
    settlePoll();
  }

  /** Answers with the text of the HQ's refusal, if it gave a reason. */
  async function sendSignIn(request: SignInRequest): Promise<string | null> {
    const { operation, requestId } = request;
    set({ signIn: { ...request, phase: "sending" }, rowError: null });
    const isFollowed = () => get().signIn?.requestId === requestId;
    // It has begun only once its page opens here, so a lost answer is no matter of what the HQ shows.
    const answer = await answerTo(ask(operation, requestId));
    if (!isFollowed()) return null;
    if (!answer.ok && answer.error) {
      const message = refusalText(answer);
      const isOfRow = operation.type === "reconnect";
      keepDraft(openSignInKey(), undefined);
      set({ signIn: null, rowError: isOfRow ? { accountId: operation.accountId, message } : null });
      return message;
    }
    set({
      signIn: answer.ok
        ? accepted(request, answer.result, Date.now())
        : { ...request, phase: "unsent", message: answer.message },
    });
    settlePoll();
    return null;
  }

  /** The card of a closed action ends only by a snapshot that says so. */
  async function catchUp(refusal: AccountRefusal) {
    if (isClosed(refusal) && !refusal.error?.details.snapshot) await load();
  }

  return {
    load,

    async command(accountId: string, operation: AccountChange): Promise<void> {
      if (get().busy) return;
      const say = (message: string | null) =>
        set({ rowError: message === null ? null : { accountId, message } });
      set({ busy: accountId });
      say(null);
      const answer = await change(operation, say);
      const isGone = !answer.ok && answer.error?.details.reason === "account_not_found";
      say(answer.ok || isGone ? null : refusalText(answer));
      set({ busy: null });
      settlePoll();
    },

    startSignIn: (place: string, operation: SignInOperation) =>
      sendSignIn({
        place,
        operation,
        requestId: crypto.randomUUID(),
        attemptId: null,
        wasConnected: isConnected(operation, get().snapshot),
      }),

    async retrySignIn(): Promise<void> {
      const { signIn } = get();
      if (signIn?.phase !== "open" && signIn?.phase !== "unsent") return;
      const message = await sendSignIn(signIn);
      // The form that would show the refusal of a first try is closed by now.
      if (message && signIn.operation.type === "connect") {
        set({ signIn: { ...signIn, phase: "unsent", message } });
      }
    },

    clearSignIn(): void {
      set({ signIn: null });
      settlePoll();
    },

    async actionDetail(actionId: string): Promise<HeldActionDetail | null> {
      const answer = await api.connectedAccountsAction(actionId).catch(() => null);
      if (!answer) return null;
      if (answer.ok) return answer.detail;
      take(answer.error?.details.snapshot);
      await catchUp(answer);
      return null;
    },

    /** `say` is told why it takes longer. */
    async answer(
      operation: ActionAnswer,
      say: (reason: string) => void,
    ): Promise<"done" | "text_changed" | { failed: string }> {
      const { actionId, type } = operation;
      set(({ answering }) => ({ answering: { ...answering, [actionId]: type } }));
      const answer = await change(operation, say);
      if (!answer.ok) await catchUp(answer);
      set(({ answering }) => ({ answering: withoutKey(answering, actionId) }));
      if (answer.ok || isClosed(answer)) return "done";
      const reason = answer.error?.details.reason;
      if (reason === "digest_mismatch") return "text_changed";
      return { failed: reason === "not_allowed" ? NO_TOKEN : answer.message };
    },
  };
});

/** Whether an account or an action stands there as the operation was to leave it. */
function isDone(
  operation: AccountChange,
  { accounts, actions }: ConnectedAccountsSnapshot,
): boolean {
  switch (operation.type) {
    case "cancel_sign_in":
      return accounts.every(({ attemptId }) => attemptId !== operation.attemptId);
    case "dismiss":
    case "remove": {
      const account = accounts.find(({ id }) => id === operation.accountId);
      return !account?.allowed.includes(operation.type);
    }
    case "confirm_action":
    case "deny_action":
      return !actions.some(({ id, status }) => id === operation.actionId && status === "pending");
  }
}

/** One sign-in at a time: no other can be started meanwhile, anywhere on the page. */
export const useSignInBusy = (): boolean =>
  useConnectedAccountsStore(
    ({ signIn }) => signIn?.phase === "sending" || signIn?.phase === "open",
  );

const NO_TOKEN = "This HQ cannot take a yes, because it has no sign-in token.";

/** An HQ that came back without its last changes counts on from where it stands; its clock goes on. */
const isNewer = (snapshot: ConnectedAccountsSnapshot, held: ConnectedAccountsSnapshot): boolean =>
  snapshot.cursor > held.cursor ||
  (snapshot.cursor < held.cursor && snapshot.serverTime > held.serverTime);

const isClosed = ({ error }: AccountRefusal) =>
  error?.details.reason === "action_closed" || error?.details.reason === "action_not_found";
