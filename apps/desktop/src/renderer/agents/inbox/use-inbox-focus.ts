import { useLocation } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import type { NeedsYouItem } from "../../../shared/work.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { UNNOTICED_MS } from "../../lib/stray-presses.ts";
import { giveLostFocus } from "../../lib/use-focus-return.ts";

/** The same for all cards and for as long as the page is shown. */
export interface CardFocus {
  onFocus(card: HTMLElement): void;
  /** The card goes under the user's hands: the one in its place then gets the focus. */
  onSettling(card: HTMLElement): void;
  /** False while whoever presses Enter still means the card that has just gone. */
  isNoticed(): boolean;
}

export function useInboxFocus(items: readonly NeedsYouItem[]) {
  const list = useRef<HTMLUListElement>(null);
  const [current, setCurrent] = useState({ id: "", index: 0 });
  const settling = useRef<typeof current>(null);
  const passedOnAt = useRef(Number.NEGATIVE_INFINITY);
  const isRequested = useNeedsYouStore((store) => store.focusRequest);

  // The HQ's list may lose the card before its own action has been answered.
  useEffect(() => {
    const card = settling.current;
    if (!card || items.some(({ id }) => id === card.id)) return;
    settling.current = null;
    passedOnAt.current = performance.now();
    giveLostFocus(cardsOf(list.current)[Math.min(card.index, items.length - 1)]);
  }, [items]);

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
    // Once: whoever types elsewhere by then would press the button of a card that comes back.
    if (linkedIndex < 0 || followed.current === linked) return;
    followed.current = linked;
    cardsOf(list.current)[linkedIndex]?.focus({ focusVisible: true });
  }, [linked, linkedIndex]);

  const found = items.findIndex(({ id }) => id === current.id);
  const focusIndex = found >= 0 ? found : Math.min(current.index, items.length - 1);
  const [ofCards] = useState((): CardFocus => {
    const placeOf = (card: HTMLElement) => ({
      id: card.dataset.rowKey ?? "",
      index: cardsOf(list.current).indexOf(card),
    });
    return {
      onFocus: (card) => setCurrent(placeOf(card)),
      onSettling(card) {
        settling.current = placeOf(card);
      },
      isNoticed: () => performance.now() - passedOnAt.current > UNNOTICED_MS,
    };
  });
  /** The one card that Tab stops at. */
  const isCurrent = (index: number) => index === focusIndex;
  return { list, ofCards, isCurrent };
}

const cardsOf = (list: HTMLElement | null) => [...(list?.children ?? [])] as HTMLElement[];
