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
  return isInText
    ? [...endInText(anchorNode, anchorOffset), ...endInText(focusNode, focusOffset)]
    : null;
}

/** A selection that ends behind a whole table, say, would take in every row that is added to it. */
function endInText(node: Node, offset: number): [Node, number] {
  const before = node instanceof Text ? null : node.childNodes[offset - 1];
  const text = before && lastTextIn(before);
  return text ? [text, text.length] : [node, offset];
}

function lastTextIn(node: Node): Text | null {
  const texts = document.createTreeWalker(node, NodeFilter.SHOW_TEXT);
  return node instanceof Text ? node : (texts.lastChild() as Text | null);
}

const hasPlace = (node: Node, offset: number): boolean =>
  node.isConnected && offset <= (node instanceof Text ? node.length : node.childNodes.length);
