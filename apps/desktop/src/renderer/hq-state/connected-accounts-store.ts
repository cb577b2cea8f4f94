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
import { api } from "../lib/bridge.ts";
import { withoutKey } from "../lib/without.ts";
import {
  accepted,
  type FollowedSignIn,
  inPhase,
  isConnected,
  refusalText,
  type SignInOperation,
  type SignInRequest,
  settled,
} from "./account-sign-in.ts";
import { draftKey, keepDraft, readDraft } from "./drafts.ts";
import { createHqStore } from "./hq-store.ts";
import { settleBySending } from "./settle.ts";

export type ActionAnswer = Extract<AccountOperation, { type: "confirm_action" | "deny_action" }>;

interface ConnectedAccountsStore {
  readonly snapshot: ConnectedAccountsSnapshot | null;
  /** What to add to this computer's clock to get the HQ's. */
  readonly serverOffset: number;
  /** The HQ knows no accounts. */
  readonly missing: boolean;
  readonly readError: string | null;
  readonly rowError: { readonly accountId: string; readonly message: string } | null;
  readonly signIn: FollowedSignIn | null;
  /** The account whose command is on its way; one at a time. */
  readonly busy: string | null;
  /** The answers on their way, by action. They outlive the card, which can't answer twice. */
  readonly answering: Readonly<Record<string, ActionAnswer["type"]>>;
  load(): Promise<void>;
  command(accountId: string, operation: AccountOperation): Promise<void>;
  /** The text of the HQ's refusal, if it gave a reason. */
  startSignIn(place: string, operation: SignInOperation): Promise<string | null>;
  retrySignIn(): Promise<void>;
  clearSignIn(): void;
  actionDetail(actionId: string): Promise<HeldActionDetail | null>;
  /** Ends once it is known what became of the answer; `say` hears why that takes longer. */
  answer(
    operation: ActionAnswer,
    say: (reason: string) => void,
  ): Promise<"done" | "text_changed" | { failed: string }>;
  /** The answer isn't sent again. If the HQ had it already, it may still act on it. */
  withdrawAnswer(actionId: string): void;
}

const POLL_MS = 2000;

/** Only its own request opens the page of a sign-in again, so that is kept until the sign-in ends. */
const openSignInKey = () => draftKey("hq", "account sign-in");

export const useConnectedAccountsStore = createHqStore<ConnectedAccountsStore>((set, get) => {
  let poll: ReturnType<typeof setTimeout> | undefined;
  const latest = createLatest();
  const withdrawals = new Map<string, () => void>();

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
    if (isOpen) poll = setTimeout(() => get().load(), POLL_MS);
  }

  /** A call that fails counts as a refusal without a reason. */
  async function send(
    operation: AccountOperation,
    say: (reason: string) => void,
    requestId: string = crypto.randomUUID(),
    withdrawal?: AbortSignal,
  ): Promise<AccountCommandAnswer> {
    try {
      // The HQ does a request once, and answers as often as it is asked.
      const request = async () => {
        withdrawal?.throwIfAborted();
        return api().connectedAccountsCommand({ requestId, operation });
      };
      const answer = await untilKnown(settleBySending(request), say);
      take(answer.ok ? answer.result.snapshot : answer.error?.details.snapshot);
      return answer;
    } catch (failure) {
      return { ok: false, status: 0, error: null, message: ipcErrorMessage(failure) };
    }
  }

  async function sendSignIn(request: SignInRequest): Promise<string | null> {
    const { operation, requestId } = request;
    set({ signIn: inPhase(request, { phase: "sending" }), rowError: null });
    const isFollowed = () => get().signIn?.requestId === requestId;
    const say = (message: string) => {
      if (isFollowed()) set({ signIn: inPhase(request, { phase: "sending", message }) });
    };
    const answer = await send(operation, say, requestId);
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
        : inPhase(request, { phase: "unsent", message: answer.message }),
    });
    settlePoll();
    return null;
  }

  /** The card of a closed action ends only by a snapshot that says so. */
  async function catchUp(refusal: AccountRefusal) {
    if (isClosed(refusal) && !refusal.error?.details.snapshot) await get().load();
  }

  return {
    snapshot: null,
    serverOffset: 0,
    missing: false,
    readError: null,
    rowError: null,
    signIn: null,
    busy: null,
    answering: {},

    async load() {
      const reading = latest.begin();
      try {
        const snapshot = await api().connectedAccountsGet();
        take(snapshot);
        if (reading.isNews()) set({ missing: snapshot === null, readError: null });
      } catch (failure) {
        if (reading.isNews()) set({ readError: ipcErrorMessage(failure) });
      }
      settlePoll();
    },

    async command(accountId, operation) {
      if (get().busy) return;
      const say = (message: string | null) =>
        set({ rowError: message === null ? null : { accountId, message } });
      set({ busy: accountId });
      say(null);
      const answer = await send(operation, say);
      const isGone = !answer.ok && answer.error?.details.reason === "account_not_found";
      say(answer.ok || isGone ? null : refusalText(answer));
      set({ busy: null });
      settlePoll();
    },

    startSignIn: (place, operation) =>
      sendSignIn({
        place,
        operation,
        requestId: crypto.randomUUID(),
        attemptId: null,
        wasConnected: isConnected(operation, get().snapshot),
      }),

    async retrySignIn() {
      const { signIn } = get();
      if (signIn?.phase !== "open" && signIn?.phase !== "unsent") return;
      const message = await sendSignIn(signIn);
      // The form that would show the refusal of a first try is closed by now.
      if (message && signIn.operation.type === "connect") {
        set({ signIn: inPhase(signIn, { phase: "unsent", message }) });
      }
    },

    clearSignIn() {
      set({ signIn: null });
      settlePoll();
    },

    async actionDetail(actionId) {
      const answer = await api()
        .connectedAccountsAction(actionId)
        .catch(() => null);
      if (!answer) return null;
      if (answer.ok) return answer.detail;
      take(answer.error?.details.snapshot);
      await catchUp(answer);
      return null;
    },

    async answer(operation, say) {
      const { actionId, type } = operation;
      set(({ answering }) => ({ answering: { ...answering, [actionId]: type } }));
      const withdrawal = new AbortController();
      const withdrawn = new Promise<AccountRefusal>((resolve) => {
        withdrawals.set(actionId, () => {
          withdrawal.abort();
          resolve({ ok: false, status: 0, error: null, message: WITHDRAWN });
        });
      });
      const answer = await Promise.race([
        send(operation, say, crypto.randomUUID(), withdrawal.signal),
        withdrawn,
      ]);
      withdrawals.delete(actionId);
      if (!answer.ok) await catchUp(answer);
      set(({ answering }) => ({ answering: withoutKey(answering, actionId) }));
      if (answer.ok || isClosed(answer)) return "done";
      const reason = answer.error?.details.reason;
      if (reason === "digest_mismatch") return "text_changed";
      return { failed: reason === "not_allowed" ? NO_TOKEN : answer.message };
    },

    withdrawAnswer: (actionId) => withdrawals.get(actionId)?.(),
  };
});

/** One sign-in at a time: no other can be started meanwhile, anywhere on the page. */
export const useSignInBusy = (): boolean =>
  useConnectedAccountsStore(
    ({ signIn }) => signIn?.phase === "sending" || signIn?.phase === "open",
  );

const WITHDRAWN =
  "HQ is not reachable. orvanta stopped sending your answer. If HQ has it already, this card shows the result.";
const NO_TOKEN = "This HQ cannot take a yes, because it has no sign-in token.";

/** An HQ that came back without its last changes counts on from where it stands; its clock goes on. */
const isNewer = (snapshot: ConnectedAccountsSnapshot, held: ConnectedAccountsSnapshot): boolean =>
  snapshot.cursor > held.cursor ||
  (snapshot.cursor < held.cursor && snapshot.serverTime > held.serverTime);

const isClosed = ({ error }: AccountRefusal) =>
  error?.details.reason === "action_closed" || error?.details.reason === "action_not_found";
