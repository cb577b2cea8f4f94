import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { ChannelRecord, RoutingRule } from "../../../../shared/integrations.ts";
import { AgentsReadFailure } from "../../../agent-parts/agents-read-failure.tsx";
import { useWrite } from "../../../asking/use-write.ts";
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

export function Rules({ channel }: { channel: ChannelRecord }) {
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
  const changing = useWrite(name);
  const adding = useWrite(name);
  const isSaving = changing.busy || adding.busy;

  /** The user pointed at a place in the list they saw; in another list it is another rule. */
  const rearrange = (undone: string, next: readonly RoutingRule[]) => {
    const change = (now: ChannelRecord) => {
      if (reuse(routing, now.routing) === routing) return { routing: next };
      useChannelsStore.getState().loadChannels();
      throw new Error(
        "The rules have changed since you opened this page. Check them, then try again.",
      );
    };
    return changing.run(() => updateChannel(name, change), undefined, undone);
  };

  async function moveRule(index: number, other: number) {
    const [moved, displaced] = [routing[index], routing[other]];
    if (!moved || !displaced) return;
    const swapped = routing.with(index, displaced).with(other, moved);
    if (await rearrange("Could not move the rule.", swapped)) setMovedTo({ place: other });
  }

  const removeRule = (index: number) =>
    void rearrange("Could not remove the rule.", routing.toSpliced(index, 1));

  function addRule(rule: RoutingRule) {
    const add = () => updateChannel(name, (now) => ({ routing: [...now.routing, rule] }));
    return adding.run(add, () => setAdding(false), "Could not add the rule.");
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
      <FailureLine>{changing.failure}</FailureLine>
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
          error={adding.failure}
          saving={adding.busy}
          onAdd={addRule}
          onCancel={() => {
            adding.clear();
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
