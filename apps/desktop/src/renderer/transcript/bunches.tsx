import { type ComponentType, memo, type ReactNode, useEffect, useState } from "react";
import { flushSync } from "react-dom";
import { selectsPage } from "../hands/is-chord.ts";
import { isSameList } from "../lib/reuse.ts";

export const BUNCH_SIZE = 24;
/** In bunches, of each end. */
const AT_ONCE = 4;

export interface BunchedProps<Item> {
  item: Item;
}

export interface BoxProps {
  children: ReactNode;
}

interface BunchesProps<Item> {
  items: readonly Item[];
  /** What tells an item from the others; without it, its place does. */
  keyOf?: ((item: Item) => string) | undefined;
  /** Draws one item, and is memoised. */
  View: ComponentType<BunchedProps<Item>>;
  /** Stands around each bunch, so that the browser can pass over it too: it says how high it is out of sight. */
  Box: ComponentType<BoxProps>;
}

/**
 * A long list that changes at its end, in bunches: a change there passes over those above. Both ends are
 * there at once, and what lies between them follows in 32 frames: the page answers meanwhile. Until then its
 * boxes are empty, and keep their place.
 */
export function Bunches<Item>({ items, ...views }: BunchesProps<Item>) {
  const count = Math.ceil(items.length / BUNCH_SIZE);
  const [share, setShare] = useState(count > 2 * AT_ONCE ? 0 : 1);
  useEffect(() => {
    if (share >= 1) return;
    const frame = requestAnimationFrame(() => setShare(share + 1 / 32));
    const onKeyDown = (event: KeyboardEvent) => {
      if (selectsPage(event)) flushSync(() => setShare(1));
    };
    addEventListener("keydown", onKeyDown);
    return () => {
      cancelAnimationFrame(frame);
      removeEventListener("keydown", onKeyDown);
    };
  }, [share]);
  const ofEachEnd = AT_ONCE + (share * count) / 2;
  return Array.from({ length: count }, (_, at) => {
    const isBetween = at >= ofEachEnd && at < count - ofEachEnd;
    const bunch = isBetween ? [] : items.slice(at * BUNCH_SIZE, (at + 1) * BUNCH_SIZE);
    // biome-ignore lint/suspicious/noArrayIndexKey: a bunch has nothing but its place
    return <Bunch key={at} items={bunch} {...views} />;
  });
}

function BunchView<Item>({ items, keyOf, View, Box }: BunchesProps<Item>) {
  return (
    <Box>
      {items.map((item, index) => (
        <View key={keyOf?.(item) ?? index} item={item} />
      ))}
    </Box>
  );
}

const Bunch = memo(BunchView, (before, now) =>
  isSameList(before.items, now.items),
) as typeof BunchView;
