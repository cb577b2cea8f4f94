/**
 * Keys for a list whose entries have nothing but what they say, and may say it twice. A key that is
 * their place would let another entry slip under a press while the list changes elsewhere.
 */
export function entryKeys(entries: readonly unknown[]): string[] {
  const said = new Map<string, number>();
  return entries.map((entry) => {
    const text = JSON.stringify(entry);
    const times = said.get(text) ?? 0;
    said.set(text, times + 1);
    return `${times} ${text}`;
  });
}
