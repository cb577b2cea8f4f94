import { createHqStore } from "../../lib/hq-store.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import { createTurnTracker } from "../turn-tracker.ts";
import { commands } from "./commands.ts";
import type { ChatContext, ChatDependencies, InnerOperations } from "./context.ts";
import { withEntries } from "./conversation-records.ts";
import { frames } from "./frames.ts";
import { lists } from "./lists.ts";
import { oneWay } from "./one-way.ts";
import { opening } from "./opening.ts";
import { pushes } from "./pushes.ts";
import { queue } from "./queue.ts";
import { reading } from "./reading.ts";
import { reopening } from "./reopening.ts";
import { selection } from "./selection.ts";
import { sending } from "./sending.ts";
import { singleChats } from "./single-chats.ts";
import { type ChatState, type ChatStore, initialChatState } from "./state.ts";
import { subagents } from "./subagents.ts";
import { sureReads } from "./sure-reads.ts";
import { unread } from "./unread.ts";

/** One store, with one file for each of its concerns; they reach each other through the context. */
export function createChatStore(dependencies: ChatDependencies) {
  let endLife = () => {};
  return createHqStore<ChatStore>((setState, getState) => {
    // What was under way for another HQ keeps to that one's last state, and its timers end.
    endLife();
    let last: ChatStore | undefined;
    endLife = () => {
      last = getState();
    };
    const get = () => last ?? getState();
    const after: ChatContext["after"] = (delayMs, run) =>
      dependencies.after(delayMs, () => {
        if (!last) run();
      });

    // Its operations call each other in circles: it is filled once all of them exist.
    const inner = {} as InnerOperations;
    const leaving = new Set<ConversationKey>();
    const context: ChatContext = { ...dependencies, after, get, set, change, leaving, inner };
    const turns = createTurnTracker(dependencies.track, dependencies.now);

    /** Tells those who watch the whole store only when something has changed. */
    function set(next: Parameters<ChatContext["set"]>[0]): void {
      const state = get();
      const changes = typeof next === "function" ? next(state) : next;
      const fields = Object.keys(changes) as (keyof ChatState)[];
      if (fields.some((field) => changes[field] !== state[field])) setState(changes);
    }

    function change(...[key, entries]: Parameters<ChatContext["change"]>): void {
      set((state) =>
        withEntries(state, key, typeof entries === "function" ? entries(state) : entries),
      );
    }

    const list = lists(context);
    const single = singleChats(context);
    const open = opening(context);
    const read = reading(context);
    const reopen = reopening(context);
    const select = selection(context);
    const stream = frames(context, turns);
    const children = subagents(context);
    const operations: InnerOperations = {
      ...list.inner,
      ...single.inner,
      ...sureReads(context).inner,
      ...unread(context).inner,
      ...open.inner,
      ...read.inner,
      ...reopen.inner,
      ...select.inner,
      ...stream.inner,
      ...children.inner,
    };
    Object.assign(inner, operations);

    return {
      ...initialChatState,
      ...list.actions,
      ...single.actions,
      ...open.actions,
      ...read.actions,
      ...reopen.actions,
      ...select.actions,
      ...commands(context),
      ...sending(context, turns),
      ...queue(context),
      ...oneWay(context),
      ...stream.actions,
      ...pushes(context),
      ...children.actions,
    };
  });
}
