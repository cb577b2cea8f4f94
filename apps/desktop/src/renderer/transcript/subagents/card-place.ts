import { createContext, useContext } from "react";
import { useChatStore } from "../../chat-state/use-chat-store.ts";

interface CardPlace {
  readonly conversationKey: string;
  /** 0 in a conversation's own replies, and one more inside each sub-agent's transcript. */
  readonly depth: number;
}

export const CardPlaceContext = createContext<CardPlace>({ conversationKey: "", depth: 0 });

/** The store follows the sub-agents of the selected conversation only. */
export function useCardPlace(): CardPlace & { readonly isSelected: boolean } {
  const place = useContext(CardPlaceContext);
  const isSelected = useChatStore(({ selectedKey }) => selectedKey === place.conversationKey);
  return { ...place, isSelected };
}
