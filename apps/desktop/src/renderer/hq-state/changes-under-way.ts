import { untilKnown } from "../asking/outcome-unknown.ts";
import { onHqSwitch } from "../lib/hq-store.ts";

interface Change {
  /** The agent or the chat that it is about. */
  readonly of: string;
  readonly outcome: Promise<unknown>;
}

const underWay = new Set<Change>();
// One that the last HQ leaves unanswered holds up nothing at the next.
onHqSwitch(() => underWay.clear());

/** Gives the change back, and remembers it until it is known what became of it. */
export function followChange<Answer>(of: string, change: Promise<Answer>): Promise<Answer> {
  const one = { of, outcome: untilKnown(change, () => {}) };
  const end = () => underWay.delete(one);
  underWay.add(one);
  one.outcome.then(end, end);
  return change;
}

/** Ends once all that is being changed there is saved, and fails where something can't be. */
export const whenSaved = (...owners: readonly string[]): Promise<unknown> =>
  Promise.all([...underWay].flatMap(({ of, outcome }) => (owners.includes(of) ? outcome : [])));
