import { Component, type ReactNode } from "react";

type Ends = readonly [anchor: Node, anchorOffset: number, focus: Node, focusOffset: number];

/**
 * Keeps what the reader selects in a text that grows: with each word that is added to a paragraph,
 * the browser would move the ends of a selection within it to its start.
 */
export class KeptSelection extends Component<{ children: ReactNode }> {
  override getSnapshotBeforeUpdate(): Ends | null {
    return selectionInText();
  }

  override componentDidUpdate(_: unknown, __: unknown, before: Ends | null): void {
    if (!before || !hasPlace(before[0], before[1]) || !hasPlace(before[2], before[3])) return;
    const now = selectionInText();
    if (now?.some((end, at) => end !== before[at])) getSelection()?.setBaseAndExtent(...before);
  }

  override render(): ReactNode {
    return this.props.children;
  }
}

/** None in a field, which keeps its own. */
function selectionInText(): Ends | null {
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = getSelection() ?? {};
  if (!anchorNode || !focusNode) return null;
  const isInText = anchorNode instanceof Text || focusNode instanceof Text;
  return isInText ? [anchorNode, anchorOffset, focusNode, focusOffset] : null;
}

const hasPlace = (node: Node, offset: number): boolean =>
  node.isConnected && offset <= (node instanceof Text ? node.length : node.childNodes.length);
