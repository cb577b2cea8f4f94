import { mobileError } from "../chat-errors.ts";
import type { ChatContext } from "./context.ts";
import { reopenDelayMs } from "./retry-delay.ts";

export const HQ_OFFLINE_MESSAGE = "HQ offline — cached conversations are read-only";

/** While the HQ can't be reached its conversations are read-only, and the list asks for it again. */
export function createOfflineMode({ get, set, after }: Pick<ChatContext, "get" | "set" | "after">) {
  /** Only the latest chain of checks goes on. */
  let chain = 0;
  let attempt = 0;

  const isHeldOffline = () => !get().gatewayOnline && get().conversationAuthority === "gateway";

  function checkLater(): void {
    chain += 1;
    const own = chain;
    if (!isHeldOffline()) {
      attempt = 0;
      return;
    }
    after(reopenDelayMs(attempt), async () => {
      if (own !== chain) return;
      if (isHeldOffline())
        await get()
          .loadConversations()
          .catch(() => {});
      if (own === chain) checkLater();
    });
    attempt += 1;
  }

  return {
    /** Notices in any failure that the HQ is gone. */
    handleApiError(error: unknown): void {
      const failure = mobileError(error);
      if (failure?.code !== "gateway_offline") return;
      set(({ conversations }) => ({
        gatewayOnline: false,
        conversations: conversations.map((row) =>
          row.offline && row.readOnly ? row : { ...row, offline: true, readOnly: true },
        ),
        conversationError: failure.error || HQ_OFFLINE_MESSAGE,
      }));
      checkLater();
    },
  };
}
