import { useEffect, useLayoutEffect, useState } from "react";
import type { StoreApi, UseBoundStore } from "zustand";
import type { ChannelConfig } from "../../../../shared/integrations.ts";
import type { Wish } from "../../../asking/use-refusal.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { areAgentsKnown, isActiveAgent, useAgentsStore } from "../../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { createHqStore, holdHq } from "../../../lib/hq-store.ts";

interface Progress {
  readonly index: number;
  /** Null while the proposed one holds. */
  readonly name: string | null;
  readonly agentId: string | null;
  readonly phase: "asking" | "connecting" | "connected";
}

interface WizardForm<Answers> {
  readonly useForm: UseBoundStore<StoreApi<Progress & Answers>>;
  readonly forget: () => void;
}

/** Outlives a look elsewhere, but only in the page's memory, since it may hold secrets. */
export function createWizardForm<Answers>(begin: () => Answers): WizardForm<Answers> {
  const start = (): Progress & Answers => ({
    index: 0,
    name: null,
    agentId: null,
    phase: "asking",
    ...begin(),
  });
  const useForm = createHqStore(start);
  const forget = () => useForm.setState(start(), true);
  return { useForm, forget };
}

/** The wish begins the toast for a user who has left the wizard: "Telegram could not be connected". */
export function useWizard<Answers>({ useForm, forget }: WizardForm<Answers>, wish: Wish) {
  const form = useForm();
  const { agents, loadAgents } = useAgentsStore();
  const isListKnown = useAgentsStore(areAgentsKnown);
  const createChannel = useChannelsStore((store) => store.createChannel);
  const { failure, run } = useWrite(wish);
  /** Every edit makes a new form, which the failure is not about. */
  const [sent, setSent] = useState(form);
  useEffect(() => void loadAgents(), [loadAgents]);
  // A wizard that has connected its app begins anew next time, also if it ended after it was left.
  useLayoutEffect(() => {
    const endOnceConnected = () => {
      if (useForm.getState().phase === "connected") forget();
    };
    endOnceConnected();
    return endOnceConnected;
  }, [useForm, forget]);

  /** The form keeps the progress, so that a user who leaves and comes back sees it and its end. */
  async function connect(config: ChannelConfig) {
    const isSameHq = holdHq();
    const move = (change: Partial<Progress>) => {
      useForm.setState((now) => ({ ...now, ...change }));
      setSent(useForm.getState());
    };
    move({ phase: "connecting" });
    const isConnected = await run(() => createChannel(config));
    if (!isSameHq()) return;
    move(isConnected ? { phase: "connected", index: form.index + 1 } : { phase: "asking" });
  }

  // The chosen agent may have been stopped meanwhile.
  const isOffered = agents.some((agent) => agent.id === form.agentId && isActiveAgent(agent));
  return {
    ...form,
    agentId: isOffered ? form.agentId : null,
    hasLostAgent: form.agentId !== null && isListKnown && !isOffered,
    failure: form === sent ? failure : null,
    connect,
  };
}
