const readers = new Set<() => void>();

/**
 * Calls `read` whenever a change is made whose page had been left, or that was known only later: who
 * read before that has what no longer holds. The answer ends it.
 */
export function onLateChange(read: () => void): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

export function tellLateChange(): void {
  for (const read of readers) read();
}
