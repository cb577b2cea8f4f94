import type { ConversationSummary } from "../../../shared/conversations.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { mobileError } from "../chat-errors.ts";
import type { ChatContext } from "./context.ts";
import { reopenDelayMs } from "./retry-delay.ts";
import type { ChatState } from "./state.ts";

/** There is an HQ, and it didn't answer. */
export const isOffline = ({ gatewayOnline, conversationAuthority }: ChatState): boolean =>
  !gatewayOnline && conversationAuthority === "gateway";

/**
 * While the HQ can't be reached its conversations are read-only, and the list asks for it again. So
 * does a list that the HQ refused: an HQ that stays healthy gives no other reason to read it.
 */
export function createOfflineMode({ get, set, after }: Pick<ChatContext, "get" | "set" | "after">) {
  let cancelCheck: (() => void) | null = null;
  let attempt = 0;
  let hasListFailed = false;
  const isListDue = () => hasListFailed || isOffline(get());

  function checkLater(): void {
    if (!isListDue()) {
      cancelCheck?.();
      cancelCheck = null;
      attempt = 0;
      return;
    }
    // Much fails at the same moment, and one check answers for all of it.
    if (cancelCheck) return;
    cancelCheck = after(reopenDelayMs(attempt), async () => {
      cancelCheck = null;
      await get()
        .loadConversations()
        .catch(() => {});
      checkLater();
    });
    attempt += 1;
  }

  function markOffline(): void {
    set(({ conversations }) => ({
      gatewayOnline: false,
      conversations: conversations.map(asOffline),
    }));
    checkLater();
  }

  /** Notices in any failure that the HQ is gone. */
  function handleApiError(error: unknown): void {
    if (mobileError(error)?.code === "gateway_offline") markOffline();
  }

  return {
    markOffline,
    handleApiError,
    checkLater,
    /** One that came from the cache begins the checks, a fresh one ends them. */
    afterFirstPage(): void {
      hasListFailed = false;
      checkLater();
    },
    afterFailedFirstPage(error: unknown): void {
      hasListFailed = true;
      handleApiError(error);
      // Without a first list no chat can be started, and nothing else would say why.
      if (get().conversationAuthority === "unresolved") {
        set({ listFailure: `Your chats did not load. ${ipcErrorMessage(error)}` });
      }
      checkLater();
    },
  };
}

export const asOffline = (row: ConversationSummary): ConversationSummary =>
  row.offline ? row : { ...row, offline: true };
