import { useCallback, useEffect } from "react";
import type { StoreApi, UseBoundStore } from "zustand";
import { forgetOnReturn } from "../asking/hq-return.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { useKeptFresh } from "../asking/use-kept-fresh.ts";
import { reuse } from "../lib/reuse.ts";
import { removeUnlessGone, settle } from "./settle.ts";

/** What a store knows that holds something of one agent at a time. */
export const NOBODY = {
  /** The agent of the latest load. */
  agentId: null as string | null,
  /** False until this agent's own has arrived: till then "nothing" doesn't mean "none". */
  isRead: false,
  error: null as string | null,
  /** `error` is that of a load, not of a change: another load may mend it. */
  loadFailed: false,
};
type Shown = Readonly<typeof NOBODY>;

export interface ShownAgent extends Shown {
  load(agentId: string): Promise<void>;
  refresh(agentId: string): Promise<void>;
}

/** The loads and changes of such a store. What comes late for another agent goes nowhere. */
export function holdShownAgent<Held extends object>(
  set: (change: Partial<Shown> | Partial<Held>) => void,
  get: () => Shown & Held,
  nothing: Held,
  read: (agentId: string) => Promise<Partial<Held>>,
) {
  let generation = 0;
  const isShown = (agentId: string) => get().agentId === agentId;
  /** Without news the very same state stays: hundreds of rows would be drawn anew. */
  const put = (change: Partial<Shown> | Partial<Held>) =>
    set(reuse(get(), { ...get(), ...change }));
  const take = (held: Partial<Held>) =>
    put({ ...held, isRead: true, ...(get().loadFailed && { error: null, loadFailed: false }) });
  /** Forgets what a change failed at; a failed load stays said until the next one. */
  const clearError = () => {
    if (!get().loadFailed) put({ error: null });
  };

  /** Never fails. A reload keeps what is held; another agent's load starts from nothing. */
  async function load(agentId: string) {
    const fresh = isShown(agentId) ? {} : { ...nothing, isRead: false };
    put({ ...fresh, agentId, error: null, loadFailed: false });
    await reload(agentId);
  }

  /** What a change was refused for stays said. */
  async function reload(agentId: string) {
    if (!isShown(agentId)) return;
    generation += 1;
    const own = generation;
    try {
      const held = await read(agentId);
      if (own === generation) take(held);
    } catch (failure) {
      if (own === generation) put({ error: ipcErrorMessage(failure), loadFailed: true });
    }
  }

  /** Ends once it is known what happened. A failure is put into `error`, and passed on. */
  async function ask<Answer>(agentId: string, call: () => Promise<Answer>): Promise<Answer> {
    let said: string | null = null;
    const say = (error: string | null) => {
      said = error;
      if (isShown(agentId)) put({ error, loadFailed: false });
    };
    say(null);
    try {
      const answer = await untilKnown(call(), say);
      // Another change may have been refused meanwhile.
      if (get().error === said) say(null);
      return answer;
    } catch (failure) {
      const error = ipcErrorMessage(failure);
      say(error);
      forgetOnReturn(failure, () => get().error === error && clearError());
      throw failure;
    }
  }

  /**
   * For a read that nobody has asked for: one that fails leaves everything as it is. Also after a failed
   * change, which stays said: the entry may be long gone.
   */
  async function refresh(agentId: string) {
    if (!isShown(agentId)) return;
    const own = generation;
    const held = await read(agentId).catch(() => null);
    if (held && own === generation) take(held);
  }

  /** What `apply` makes of the answer stands until the agent's own has been read again. */
  async function change<Answer>(
    agentId: string,
    call: () => Promise<Answer>,
    look: () => Promise<Answer | boolean>,
    apply?: (answer: Answer) => Partial<Held>,
  ) {
    try {
      const answer = (await ask(agentId, () => settle(call, look))) as Answer;
      if (apply && isShown(agentId)) set(apply(answer));
    } catch (failure) {
      refresh(agentId);
      throw failure;
    }
    await reload(agentId);
  }

  const remove = (
    agentId: string,
    send: () => Promise<unknown>,
    isGone: () => Promise<boolean>,
    apply?: () => Partial<Held>,
  ): Promise<void> => change<unknown>(agentId, () => removeUnlessGone(send, isGone), isGone, apply);

  /** What every such store offers. */
  const common = { load, refresh, clearError };
  return { common, isShown, ask, reload, refresh, change, remove };
}

/** Loads what such a store holds of this agent, and never gives what it held of another one. */
export function useShownAgent<State extends ShownAgent>(
  useStore: UseBoundStore<StoreApi<State>>,
  agentId: string,
): State {
  const state = useStore();
  const { load, refresh } = state;
  // The agent itself changes them too.
  useKeptFresh(useCallback(() => refresh(agentId), [refresh, agentId]));
  useEffect(() => {
    load(agentId);
  }, [load, agentId]);
  return state.agentId === agentId ? state : useStore.getInitialState();
}
