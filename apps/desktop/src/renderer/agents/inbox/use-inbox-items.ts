import { useCallback, useMemo, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { compareText } from "../../../shared/compare.ts";
import type { NeedsYouItem } from "../../../shared/work.ts";
import { useConnectedAccountsStore } from "../../hq-state/connected-accounts-store.ts";
import { useNeedsYouStore, visibleNeedsYou } from "../../hq-state/needs-you-store.ts";

/**
 * The cards to show. A held action leaves the HQ's list with the user's yes, before anyone knows
 * whether it went out, so its card stays until it is released.
 */
export function useInboxItems() {
  const listed = useNeedsYouStore(
    useShallow(({ items, snoozedUntil }) => visibleNeedsYou(items, snoozedUntil)),
  );
  const actions = useConnectedAccountsStore(({ snapshot }) => snapshot?.actions);
  const [held, setHeld] = useState<readonly NeedsYouItem[]>([]);
  const fresh = listed.filter((item) => item.kind === "confirm_action" && !holds(held, item));
  if (fresh.length > 0) setHeld([...held, ...fresh]);

  const items = useMemo(() => {
    const staying = held.filter(
      (item) => !holds(listed, item) && actions?.some(({ id }) => id === item.ref.actionId),
    );
    return [...listed, ...staying].sort((a, b) => compareText(a.createdAt, b.createdAt));
  }, [listed, held, actions]);

  const release = useCallback((id: string) => {
    useNeedsYouStore.getState().resolve(id);
    setHeld((before) => before.filter((item) => item.id !== id));
  }, []);
  return { items, waiting: listed.length, release };
}

const holds = (items: readonly NeedsYouItem[], item: NeedsYouItem): boolean =>
  items.some(({ id }) => id === item.id);
