import type { AgentRecord } from "../../../shared/agents.ts";
import {
  groupEnabledTools,
  toolDescription,
  toolLabel,
} from "../../agent-parts/tools/tool-table.ts";
import { appName } from "../../integrations/messaging-app.tsx";
import { useModelLabel } from "../../providers/use-available-models.ts";
import { Badge } from "../../ui/badge.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { localDate } from "../../words/times.ts";
import { ConnectedChannels } from "./connected-channels.tsx";
import { MemorySummary, SkillsSummary } from "./summary-cards.tsx";

interface OverviewTabProps {
  agent: AgentRecord;
  openTab: (key: string) => void;
}

export function OverviewTab({ agent, openTab }: OverviewTabProps) {
  const modelLabel = useModelLabel();
  const { model = "", tools = [] } = agent.config ?? {};
  return (
    // The first row takes no share of the tall card: the one below would jump up once it is filled.
    <div className="grid @4xl:grid-cols-3 @4xl:[&>:nth-child(n+4)]:self-start @xl:grid-cols-2 @xl:grid-rows-[auto_1fr] grid-cols-1 gap-4">
      <TitledCard title="Agent info">
        <dl className="flex flex-col gap-2">
          <Fact name="Model" value={modelLabel(model)} />
          <Fact name="Registered" value={localDate(agent.registeredAt) ?? "unknown"} />
        </dl>
      </TitledCard>
      {/* The tallest card: the short ones stand beside it, two by two. */}
      <div className="@xl:row-span-2 grid">
        <ToolsCard tools={tools} />
      </div>
      <TitledCard title="Connected channels">
        <ConnectedChannels
          agentId={agent.id}
          none={<p className="text-ink-muted">No channels connected</p>}
        >
          {({ name, adapter }) => (
            <li key={name} className="flex justify-between gap-4">
              <span className="truncate">{name}</span>
              <span className="text-ink-muted capitalize">{appName(adapter)}</span>
            </li>
          )}
        </ConnectedChannels>
      </TitledCard>
      <MemorySummary agentId={agent.id} onViewAll={() => openTab("memory")} />
      <SkillsSummary agentId={agent.id} onViewAll={() => openTab("skills")} />
    </div>
  );
}

function Fact({ name, value }: { name: string; value: string }) {
  return (
    <div className="flex justify-between gap-4">
      <dt className="text-ink-muted">{name}</dt>
      <dd data-selectable className="wrap-anywhere text-right">
        {value}
      </dd>
    </div>
  );
}

function ToolsCard({ tools }: { tools: readonly string[] }) {
  const groups = groupEnabledTools(tools);
  return (
    <TitledCard title="Tools" actions={<span className="py-1 text-ink-muted">{tools.length}</span>}>
      {groups.length === 0 && <p className="text-ink-muted">No tools enabled</p>}
      {groups.map((group) => (
        <div key={group.name}>
          <h3 className="font-medium text-small">{group.name}</h3>
          {group.description && <p className="text-ink-faint text-small">{group.description}</p>}
          <div className="mt-1.5 flex flex-wrap gap-1">
            {group.tools.map((id) => (
              <Badge key={id} title={toolDescription(id)}>
                {toolLabel(id)}
              </Badge>
            ))}
          </div>
        </div>
      ))}
    </TitledCard>
  );
}
