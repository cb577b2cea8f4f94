/** For a text to go on with: the browser puts the caret of a new field before what it holds. */
export function caretToEnd(field: HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length);
}
