import { untilKnown } from "../asking/outcome-unknown.ts";
import { UNNOTICED_MS } from "../hands/what-comes.ts";
import { onHqSwitch } from "../lib/hq-store.ts";

interface Change {
  /** The agent or the chat that it is about. */
  readonly of: string;
  readonly outcome: Promise<unknown>;
  readonly begunAt: number;
  /** Until then the user counts on it, also where it has just failed. */
  countsUntil: number;
}

const changes = new Set<Change>();
// One that the last HQ leaves unanswered holds up nothing at the next.
onHqSwitch(() => changes.clear());

/** Gives the change back, and remembers it until it is saved. */
export function followChange<Answer>(of: string, change: Promise<Answer>): Promise<Answer> {
  const outcome = untilKnown(change, () => {});
  const one: Change = { of, outcome, begunAt: Date.now(), countsUntil: Infinity };
  changes.add(one);
  outcome.then(
    () => changes.delete(one),
    () => {
      one.countsUntil = Date.now() + UNNOTICED_MS;
    },
  );
  return change;
}

/** Ends once all that was being changed there at that time is saved, and fails where something isn't. */
export const whenSaved = (time: number, ...owners: readonly string[]): Promise<unknown> =>
  Promise.all(
    [...changes]
      .filter(
        ({ of, begunAt, countsUntil }) =>
          owners.includes(of) && begunAt <= time && time < countsUntil,
      )
      .map(({ outcome }) => outcome),
  );
