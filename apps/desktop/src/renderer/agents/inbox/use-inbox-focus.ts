import { useLocation } from "@tanstack/react-router";
import { useCallback, useEffect, useRef, useState } from "react";
import type { NeedsYouItem } from "../../../shared/work.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";

export function useInboxFocus(items: readonly NeedsYouItem[]) {
  const list = useRef<HTMLUListElement>(null);
  const [current, setCurrent] = useState({ id: "", index: 0 });
  const isRequested = useNeedsYouStore((store) => store.focusRequest);

  useEffect(() => {
    if (!isRequested || items.length === 0) return;
    useNeedsYouStore.setState({ focusRequest: false });
    const cards = cardsOf(list.current);
    const focused = cards.findIndex((card) => card.contains(document.activeElement));
    // A key with a modifier alone would not ring it.
    cards[(focused + 1) % cards.length]?.focus({ focusVisible: true });
  }, [isRequested, items.length]);

  // A link can name a card, which a click alone would not ring.
  const linked = useLocation({ select: ({ hash }) => hash });
  const linkedIndex = items.findIndex(({ id }) => id === linked);
  const followed = useRef("");
  useEffect(() => {
    // Only once: a card that comes back would take the keys of a user who types elsewhere by then.
    if (linkedIndex < 0 || followed.current === linked) return;
    followed.current = linked;
    cardsOf(list.current)[linkedIndex]?.focus({ focusVisible: true });
  }, [linked, linkedIndex]);

  const found = items.findIndex(({ id }) => id === current.id);
  const focusIndex = found >= 0 ? found : Math.min(current.index, items.length - 1);
  const onFocus = useCallback((card: HTMLElement) => {
    setCurrent({ id: card.dataset.rowKey ?? "", index: cardsOf(list.current).indexOf(card) });
  }, []);
  /** The one card that Tab stops at. */
  const isCurrent = (index: number) => index === focusIndex;
  return { list, onFocus, isCurrent };
}

const cardsOf = (list: HTMLElement | null) => [...(list?.children ?? [])] as HTMLElement[];
