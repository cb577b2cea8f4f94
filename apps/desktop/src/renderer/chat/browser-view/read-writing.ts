/** A field without an element: the system writes into it, and the page shows it as it likes. */
interface WritingField {
  addEventListener(type: "textupdate", run: (event: TextUpdate) => void): void;
  addEventListener(type: "compositionstart", run: () => void): void;
  addEventListener(type: "compositionend", run: (event: CompositionEvent) => void): void;
  updateControlBounds(bounds: DOMRect): void;
  updateSelectionBounds(bounds: DOMRect): void;
}

interface TextUpdate {
  readonly text: string;
  /** What the text takes the place of. */
  readonly updateRangeStart: number;
  readonly updateRangeEnd: number;
}

declare global {
  var EditContext: new () => WritingField;
  interface HTMLCanvasElement {
    editContext: WritingField | null;
  }
}

/**
 * Passes on what the keys write, as the system puts it together: from dead keys, by an input method, or
 * by a menu of accents, which takes back a letter first. The single keys don't tell that, and a password
 * would come out wrong without anybody seeing it.
 */
export function readWriting(
  canvas: HTMLCanvasElement,
  write: (text: string, lettersBack: number) => void,
): () => void {
  const field = new EditContext();
  let isComposing = false;
  field.addEventListener("compositionstart", () => {
    isComposing = true;
  });
  field.addEventListener("textupdate", ({ text, updateRangeStart, updateRangeEnd }) => {
    if (!isComposing) write(text, updateRangeEnd - updateRangeStart);
  });
  field.addEventListener("compositionend", ({ data }) => {
    isComposing = false;
    write(data, 0);
  });
  // An input method shows its words where the last press was.
  const placeAt = ({ clientX, clientY }: PointerEvent) => {
    const spot = new DOMRect(clientX, clientY, 1, 16);
    field.updateControlBounds(spot);
    field.updateSelectionBounds(spot);
  };
  canvas.addEventListener("pointerdown", placeAt);
  canvas.editContext = field;
  return () => {
    canvas.removeEventListener("pointerdown", placeAt);
    canvas.editContext = null;
  };
}
