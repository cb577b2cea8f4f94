/** From a character of a line up to, but not including, another. */
export type Span = readonly [start: number, end: number];

/**
 * The least a line needs to be compared; a caller's own fields pass through unchanged, since
 * withChanges is generic over it.
 */
interface Line {
  readonly kind: string;
  readonly code: string;
}

/**
 * Where as many lines were added as removed, each replaces one: what differs between the two is
 * marked, unless they have little in common.
 */
export function withChanges<T extends Line>(
  lines: readonly T[],
): (T & { readonly change?: Span })[] {
  // A shallow copy, so the caller's array stays as it was and a line without a change remains the
  // same object.
  const marked: (T & { change?: Span })[] = [...lines];
  const runLength = (start: number, kind: string) => {
    let end = start;
    // Past the last line the lookup gives undefined, which ends the run.
    while (lines[end]?.kind === kind) end += 1;
    return end - start;
  };
  let start = 0;
  while (start < lines.length) {
    const removed = runLength(start, "removed");
    const added = runLength(start + removed, "added");
    // Lines pair by position: with two removed at 4 and 5 and two added at 6 and 7, 4 goes with 6
    // and 5 with 7.
    for (let old = start; removed === added && old < start + removed; old += 1) {
      const [before, after] = [lines[old], lines[old + removed]];
      const change = before && after && changeBetween(before.code, after.code);
      if (!change) continue;
      marked[old] = { ...before, change: change[0] };
      marked[old + removed] = { ...after, change: change[1] };
    }
    // The sum is taken before the fallback: both runs are skipped, or one line of another kind, so
    // the loop moves on.
    start += removed + added || 1;
  }
  return marked;
}

const MIN_COMMON = 0.3;

function changeBetween(before: string, after: string): readonly [Span, Span] | null {
  const [old, now] = [words(before), words(after)];
  const shorter = Math.min(old.length, now.length);
  let first = 0;
  while (first < shorter && old[first] === now[first]) first += 1;
  let last = 0;
  // Stops short of the shared head, so no word counts for both ends.
  while (last < shorter - first && old.at(-1 - last) === now.at(-1 - last)) last += 1;

  const head = old.slice(0, first).join("").length;
  // A slice from -0 would take the whole line, hence the case for no shared tail.
  const tail = last > 0 ? old.slice(-last).join("").length : 0;
  // Shared indentation doesn't count. For "let a = 1;" and "let a = 2;" the head is 8, the tail 1
  // and the common part 10 - 1 = 9, well over 3, so both spans are 8 to 9.
  const common = before.trim().length - (before.length - head - tail);
  if (common < MIN_COMMON * Math.max(before.trim().length, after.trim().length)) return null;
  return [
    [head, before.length - tail],
    [head, after.length - tail],
  ];
}

/**
 * Joined again, the pieces give back the line, so their lengths serve as offsets into it.
 */
const words = (code: string): readonly string[] => code.match(/\w+|\s+|./gu) ?? [];
