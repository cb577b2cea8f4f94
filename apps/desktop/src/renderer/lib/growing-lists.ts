import { sameAtStart } from "./reuse.ts";

/** Whether a list has only grown at its end, if at all. */
export const goesOnFrom = <Entry>(before: readonly Entry[], list: readonly Entry[]): boolean =>
  sameAtStart(before, list) === before.length;

/**
 * Reduces lists that grow at their end, by what is new in them. An entry that tells nothing has to
 * leave the answer as it is, and none may change it in place.
 */
export function reduceGrowing<Entry extends object, Answer>(
  add: (answer: Answer, entry: Entry) => Answer,
  start: Answer,
): (list: readonly Entry[]) => Answer {
  /** The latest of the lists with this first entry. */
  const known = new WeakMap<Entry, { readonly list: readonly Entry[]; readonly answer: Answer }>();
  return (list) => {
    const [first] = list;
    if (!first) return start;
    const before = known.get(first);
    if (before?.list === list) return before.answer;
    const goesOn = before && goesOnFrom(before.list, list);
    const news = goesOn ? list.slice(before.list.length) : list;
    const answer = news.reduce(add, goesOn ? before.answer : start);
    known.set(first, { list, answer });
    return answer;
  };
}
