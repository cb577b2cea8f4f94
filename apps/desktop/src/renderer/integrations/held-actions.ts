import { createContext, useMemo } from "react";
import type { HeldAction } from "../../shared/connected-accounts.ts";
import { useConnectedAccountsStore } from "../hq-state/connected-accounts-store.ts";

/** By the id of the tool call that asked for them. */
type HeldActions = ReadonlyMap<string, HeldAction> | undefined;

/** The held actions of the chat whose transcript is drawn. */
export const HeldActionsContext = createContext<HeldActions>(undefined);

export function useHeldActions(chatId: string): HeldActions {
  const actions = useConnectedAccountsStore(({ snapshot }) => snapshot?.actions);
  return useMemo(() => {
    const own = chatId ? actions?.filter(({ conversationId }) => conversationId === chatId) : [];
    return own?.length ? new Map(own.map((action) => [action.toolCallId, action])) : undefined;
  }, [actions, chatId]);
}
