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
  /** The place of the bunch's first item. */
  from: number;
  children: ReactNode;
}

interface BunchesProps<Item> {
  items: readonly Item[];
  /** The first item to be drawn. */
  from?: number;
  isGrowing?: boolean;
  /** What tells an item from the others; without it, its place does. */
  keyOf?: (item: Item, place: number) => string | number;
  /** Draws one item, and is memoised. */
  View: ComponentType<BunchedProps<Item>>;
  /** Stands around each bunch, so that the browser can pass over it too. */
  Box: ComponentType<BoxProps<Item>>;
}

/** A long list that changes at its end, in bunches: a change there passes over those above. */
export function Bunches<Item>({
  items,
  from = 0,
  isGrowing = false,
  keyOf = placeOf,
  View,
  Box,
}: BunchesProps<Item>) {
  const bunches: ReactNode[] = [];
  for (let at = from - (from % BUNCH_SIZE); at < items.length; at += BUNCH_SIZE) {
    const first = Math.max(at, from);
    const end = at + BUNCH_SIZE;
    bunches.push(
      <Bunch
        key={at}
        items={items.slice(first, end)}
        isGrowing={isGrowing && end >= items.length}
        {...{ from: first, keyOf, View, Box }}
      />,
    );
  }
  return bunches;
}

const placeOf = (_item: unknown, place: number) => place;

function BunchView<Item>({
  items,
  from,
  isGrowing,
  keyOf,
  View,
  Box,
}: Required<BunchesProps<Item>>) {
  return (
    <Box items={items} from={from}>
      {items.map((item, index) => (
        <View
          key={keyOf(item, from + index)}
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
