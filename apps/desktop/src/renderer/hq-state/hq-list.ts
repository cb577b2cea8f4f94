import { createLatest } from "../../shared/latest.ts";
import { hasWaitedLong } from "../../shared/message-patience.ts";
import { type OneByOne, oneByOne } from "../../shared/one-by-one.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { OutcomeUnknownError, untilKnown } from "../asking/outcome-unknown.ts";
import { holdHq } from "../lib/hq-store.ts";
import { reuseList } from "../lib/reuse.ts";
import { removeUnlessGone, SILENT_MS, settle } from "./settle.ts";

interface Shown<Item> {
  readonly items?: readonly Item[];
  readonly loading?: boolean;
  readonly error?: string | null;
}

interface Change<Item, Answer> {
  send(): Promise<Answer>;
  /** In a list that was read since: the answer that was lost, or whether the change is there. */
  find(items: readonly Item[]): Answer | boolean | undefined;
  /** The list as the answer leaves it, for the time until it has been read again. */
  apply?(items: readonly Item[], answer: Answer): readonly Item[];
}

/** The reads and changes of a list that a store mirrors. */
export function holdList<Item>({
  read,
  held,
  show,
  errorText = ipcErrorMessage,
}: {
  read: () => Promise<readonly Item[]>;
  held: () => readonly Item[];
  show: (shown: Shown<Item>) => void;
  errorText?: (failure: unknown) => string;
}) {
  const latest = createLatest();
  const turns = new Map<string, OneByOne>();
  let newestRead = Promise.resolve();
  let isRead = false;
  let isLoading = false;
  let hasFailed = false;

  /** An item without news stays the same object, so it isn't drawn anew. */
  const reused = (items: readonly Item[]) => ({ items: reuseList(held(), items) });

  /** Ends when the newest read has ended, and never fails: after a failed one the list stays. */
  function load(): Promise<void> {
    newestRead = readAndShow();
    return newestRead;
  }

  /** For a read that nobody has asked for: one that fails leaves everything as it is. */
  async function refresh(): Promise<void> {
    if (isLoading) return;
    const reading = latest.begin();
    const items = await read().catch(() => null);
    if (!items || !reading.isNews()) return;
    isRead = true;
    // Only a failed read is taken back: a store may also say in `error` why a change failed.
    show({ ...reused(items), ...(hasFailed && { error: null }) });
    hasFailed = false;
  }

  async function readAndShow(): Promise<void> {
    const reading = latest.begin();
    isLoading = true;
    show({ loading: true, error: null });
    let shown: Shown<Item> = {};
    try {
      const items = await read();
      if (reading.isNews()) {
        shown = reused(items);
        isRead = true;
      }
    } catch (failure) {
      if (reading.isLast()) shown = { error: errorText(failure) };
    }
    if (reading.isLast()) {
      isLoading = false;
      hasFailed = shown.error !== undefined;
    }
    show({ ...shown, ...(reading.isLast() && { loading: false }) });
    if (!reading.isLast()) await newestRead;
  }

  /** For a change that is known already: no read that began before it may undo it. */
  function take(apply: (items: readonly Item[]) => readonly Item[]): Promise<void> {
    latest.outdate();
    // Without the rest, a part would pass for the whole list.
    if (isRead) show({ items: apply(held()) });
    return load();
  }

  /** Fails as the HQ does; when only its answer was lost, the list tells what happened. */
  async function change<Answer>(wanted: Change<Item, Answer>): Promise<Answer> {
    const { send, find, apply } = wanted;
    try {
      const answer = (await settle(send, async () => find(await read()))) as Answer;
      await take((items) => apply?.(items, answer) ?? items);
      return answer;
    } catch (failure) {
      if (failure instanceof OutcomeUnknownError) failure.outcome.then(load, load);
      // The change may have been made in part, or its item be long gone.
      else load();
      throw failure;
    }
  }

  /** Succeeds also if the item is gone already. */
  async function remove(send: () => Promise<unknown>, isIt: (item: Item) => boolean) {
    const isGone = (items: readonly Item[]) => !items.some(isIt);
    await change({
      send: () => removeUnlessGone(send, async () => isGone(await read().catch(held))),
      find: isGone,
      apply: (items) => items.filter((item) => !isIt(item)),
    });
  }

  /**
   * For changes that send something whole back: each is made from what stands at the HQ when its
   * turn has come, so that it undoes nothing that was changed meanwhile. Its turn ends once it is known
   * what became of it; `what` names the thing.
   */
  function rewrite<Answer>(
    what: string,
    write: (items: readonly Item[]) => Promise<Answer>,
  ): Promise<Answer> {
    const isSameHq = holdHq();
    const askedAt = Date.now();
    const inTurn = turns.get(what) ?? oneByOne();
    turns.set(what, inTurn);
    const make = async () => {
      // Behind one that nobody could tell of for so long, the user no longer counts on it.
      if (hasWaitedLong(askedAt)) throw new Error("HQ was away, so this was not done. Try again.");
      const items = await read();
      if (!isSameHq()) throw new Error("You changed to another HQ, so this was not done.");
      return write(items);
    };
    return new Promise((resolve, reject) => {
      const tellLate = () => reject(new OutcomeUnknownError(outcome));
      const outcome = inTurn(() => untilKnown(make(), tellLate));
      outcome.then(resolve, reject);
      // It may still be waiting for its turn.
      setTimeout(tellLate, SILENT_MS);
    });
  }

  return { load, refresh, take, change, remove, rewrite };
}
