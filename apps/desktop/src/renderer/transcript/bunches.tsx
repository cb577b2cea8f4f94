import { type ComponentType, memo, type ReactNode } from "react";
import { isSameList } from "../lib/reuse.ts";

export const BUNCH_SIZE = 24;

export interface BunchedProps<Item> {
  item: Item;
  /** It is the last of a list that is still being written. */
  isGrowing: boolean;
}

export interface BoxProps<Item = unknown> {
  items: readonly Item[];
  children: ReactNode;
}

interface BunchesProps<Item> {
  items: readonly Item[];
  isGrowing?: boolean;
  /** What tells an item from the others; without it, its place does. */
  keyOf?: ((item: Item) => string) | undefined;
  /** Draws one item, and is memoised. */
  View: ComponentType<BunchedProps<Item>>;
  /** Stands around each bunch, so that the browser can pass over it too. */
  Box: ComponentType<BoxProps<Item>>;
}

/** A long list that changes at its end, in bunches: a change there passes over those above. */
export function Bunches<Item>({ items, isGrowing = false, keyOf, View, Box }: BunchesProps<Item>) {
  return Array.from({ length: Math.ceil(items.length / BUNCH_SIZE) }, (_, at) => {
    const end = (at + 1) * BUNCH_SIZE;
    return (
      <Bunch
        // biome-ignore lint/suspicious/noArrayIndexKey: a bunch has nothing but its place
        key={at}
        items={items.slice(end - BUNCH_SIZE, end)}
        isGrowing={isGrowing && end >= items.length}
        {...{ keyOf, View, Box }}
      />
    );
  });
}

function BunchView<Item>({ items, isGrowing = false, keyOf, View, Box }: BunchesProps<Item>) {
  return (
    <Box items={items}>
      {items.map((item, index) => (
        <View
          key={keyOf?.(item) ?? index}
          item={item}
          isGrowing={isGrowing && index === items.length - 1}
        />
      ))}
    </Box>
  );
}

const Bunch = memo(
  BunchView,
  (before, now) => before.isGrowing === now.isGrowing && isSameList(before.items, now.items),
) as typeof BunchView;
