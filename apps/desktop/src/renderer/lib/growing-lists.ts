import { sameAtStart } from "./reuse.ts";

type List = readonly unknown[];

let latest: { readonly before: List; readonly list: List; readonly goesOn: boolean } | undefined;

/** Whether a list has only grown at its end, if at all. All readers of a reply ask the same at each word. */
export function goesOnFrom(before: List, list: List): boolean {
  if (latest?.before !== before || latest.list !== list) {
    latest = { before, list, goesOn: sameAtStart(before, list) === before.length };
  }
  return latest.goesOn;
}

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
