const readers = new Set<() => void>();

/**
 * Calls `read` whenever a change is made whose page had been left: whoever came back before that read
 * what no longer holds. The answer ends it.
 */
export function onLateChange(read: () => void): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

export function tellLateChange(): void {
  for (const read of readers) read();
}
