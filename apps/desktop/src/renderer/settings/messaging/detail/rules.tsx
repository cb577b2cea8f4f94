import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { ChannelRecord, RoutingRule } from "../../../../shared/integrations.ts";
import { AgentsReadFailure } from "../../../agent-parts/agents-read-failure.tsx";
import { focusIfLost, useFocusAfter } from "../../../hands/use-focus-after.ts";
import { areAgentsKnown, isActiveAgent, useAgentsStore } from "../../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { reuse } from "../../../lib/reuse.ts";
import { Button } from "../../../ui/button.tsx";
import { TitledCard } from "../../../ui/card.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { entryKeys } from "../../entry-keys.ts";
import { AddRulePanel } from "./add-rule-panel.tsx";
import { RuleCard } from "./rule-card.tsx";
import type { Attempts } from "./use-attempts.ts";

export function Rules({ channel, attempts }: { channel: ChannelRecord; attempts: Attempts }) {
  const { name, routing } = channel;
  const keys = entryKeys(routing);
  const agents = useAgentsStore((store) => store.agents);
  const isListKnown = useAgentsStore(areAgentsKnown);
  const updateChannel = useChannelsStore((store) => store.updateChannel);
  const [isAdding, setAdding] = useState(false);
  const addButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(isAdding, addButton);
  const [list, setMovedTo] = useFocusOnMovedRule();
  // A rule that is being added changes the list under a move, which would then be refused.
  const isSaving = attempts.isPending("rules") || attempts.isPending("add-rule");

  /** The user pointed at a place in the list they saw; in another list it is another rule. */
  const rearrange = (failure: string, next: readonly RoutingRule[]) =>
    attempts.attempt("rules", failure, () =>
      updateChannel(name, (now) => {
        if (reuse(routing, now.routing) === routing) return { routing: next };
        useChannelsStore.getState().loadChannels();
        throw new Error(
          "The rules have changed since you opened this page. Check them, then try again.",
        );
      }),
    );

  async function moveRule(index: number, other: number) {
    const [moved, displaced] = [routing[index], routing[other]];
    if (!moved || !displaced) return;
    const swapped = routing.with(index, displaced).with(other, moved);
    if (await rearrange("Could not move the rule.", swapped)) setMovedTo({ place: other });
  }

  const removeRule = (index: number) =>
    void rearrange("Could not remove the rule.", routing.toSpliced(index, 1));

  async function addRule(rule: RoutingRule) {
    const isSaved = await attempts.attempt("add-rule", "Could not add the rule.", () =>
      updateChannel(name, (now) => ({ routing: [...now.routing, rule] })),
    );
    if (isSaved) setAdding(false);
    return isSaved;
  }

  return (
    <TitledCard level={3} title="Connected agents">
      <AgentsReadFailure text="Could not load the agents." />
      {routing.length === 0 ? (
        <p className="text-ink-muted">No routing rules configured yet.</p>
      ) : (
        <ol ref={list} className="flex flex-col gap-2">
          {routing.map((rule, index) => (
            <RuleCard
              key={keys[index]}
              rule={rule}
              index={index}
              total={routing.length}
              agents={agents}
              areAgentsKnown={isListKnown}
              saving={isSaving}
              onMoveUp={() => moveRule(index, index - 1)}
              onMoveDown={() => moveRule(index, index + 1)}
              onDelete={() => removeRule(index)}
            />
          ))}
        </ol>
      )}
      <FailureLine>{attempts.failureOf("rules")}</FailureLine>
      <Button
        ref={addButton}
        look="quiet"
        aria-expanded={isAdding}
        className="-ml-2 self-start"
        onClick={() => setAdding(true)}
      >
        <Plus />
        Add routing rule
      </Button>
      {isAdding && (
        <AddRulePanel
          channel={channel}
          availableAgents={agents.filter(isActiveAgent)}
          error={attempts.failureOf("add-rule")}
          saving={attempts.isPending("add-rule")}
          onAdd={addRule}
          onCancel={() => {
            attempts.clearFailure();
            setAdding(false);
          }}
        />
      )}
    </TitledCard>
  );
}

/** At either end of the list the arrow that was pressed stays off, and the other one takes its focus. */
function useFocusOnMovedRule() {
  const list = useRef<HTMLOListElement>(null);
  const [moved, setMovedTo] = useState<{ readonly place: number } | null>(null);
  useEffect(() => {
    const card = moved && list.current?.children[moved.place];
    if (card) focusIfLost(card.querySelector<HTMLElement>("[data-move]:not(:disabled)"));
  }, [moved]);
  return [list, setMovedTo] as const;
}
