type KeyPress = Pick<KeyboardEvent, "isComposing" | "keyCode">;

/** An input method is using the key itself, for example Return to accept a word. */
export const isComposing = (press: KeyPress): boolean => press.isComposing || press.keyCode === 229;
