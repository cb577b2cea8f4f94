import { useAgentMemoryStore } from "../../hq-state/agent-memory-store.ts";
import { skillKey, useAgentSkillsStore } from "../../hq-state/agent-skills-store.ts";
import { type ShownAgent, useShownAgent } from "../../hq-state/shown-agent.ts";
import { TitledCard } from "../../ui/card.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";

const MOST_SHOWN = 5;

interface SummaryProps {
  agentId: string;
  onViewAll: () => void;
}

export function MemorySummary(props: SummaryProps) {
  const store = useShownAgent(useAgentMemoryStore, props.agentId);
  const items = store.memories.map(({ name, description }) => ({
    key: name,
    primary: description,
    secondary: name,
  }));
  const texts = {
    title: "Memory",
    empty: "No memories yet.",
    failed: "The memories did not load.",
  };
  return <SummaryCard {...props} {...texts} store={store} items={items} />;
}

export function SkillsSummary(props: SummaryProps) {
  const store = useShownAgent(useAgentSkillsStore, props.agentId);
  const items = store.skills.map((skill) => ({
    key: skillKey(skill),
    primary: skill.name,
    secondary: skill.description,
  }));
  const texts = { title: "Skills", empty: "No skills yet.", failed: "The skills did not load." };
  return <SummaryCard {...props} {...texts} store={store} items={items} />;
}

interface SummaryCardProps extends SummaryProps {
  title: string;
  empty: string;
  failed: string;
  store: ShownAgent;
  items: readonly { key: string; primary: string; secondary: string }[];
}

function SummaryCard({ agentId, title, empty, failed, store, items, onViewAll }: SummaryCardProps) {
  const { isRead, error } = store;
  const count = isRead && <span className="py-1 text-ink-muted">{items.length}</span>;
  return (
    <TitledCard title={title} actions={count}>
      {!isRead && error === null && <Reading>Loading…</Reading>}
      {!isRead && error !== null && (
        <ReadFailure onRetry={() => store.load(agentId)}>{failed}</ReadFailure>
      )}
      {isRead && items.length === 0 && <p className="text-ink-muted">{empty}</p>}
      <ul className="flex flex-col gap-2 empty:hidden">
        {items.slice(0, MOST_SHOWN).map(({ key, primary, secondary }) => (
          <li key={key}>
            <p className="truncate">{primary}</p>
            <p className="truncate text-ink-faint text-small">{secondary}</p>
          </li>
        ))}
      </ul>
      {items.length > MOST_SHOWN && (
        <LinkButton className="self-start" onClick={onViewAll}>
          View all {items.length} →
        </LinkButton>
      )}
    </TitledCard>
  );
}
