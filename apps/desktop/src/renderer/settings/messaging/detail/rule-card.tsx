import { ArrowDown, ArrowUp, Trash2, TriangleAlert } from "lucide-react";
import type { AgentRecord } from "../../../../shared/agents.ts";
import type { RoutingRule } from "../../../../shared/integrations.ts";
import { Badge } from "../../../ui/badge.tsx";
import { IconButton } from "../../../ui/icon-button.tsx";
import { agentFault } from "../connected-agents.tsx";
import { conditionLine } from "../routing-rules.ts";

interface RuleCardProps {
  rule: RoutingRule;
  index: number;
  total: number;
  agents: readonly AgentRecord[];
  areAgentsKnown: boolean;
  saving: boolean;
  onMoveUp: () => void;
  onMoveDown: () => void;
  onDelete: () => void;
}

export function RuleCard(props: RuleCardProps) {
  const { rule, index, total, saving } = props;
  const number = index + 1;
  const agent = props.agents.find(({ id }) => id === rule.agentId);
  const fault = agentFault(agent, props.areAgentsKnown);
  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-1 rounded-control bg-raised py-2.5 pr-2 pl-3">
      <div data-selectable className="wrap-anywhere min-w-0 flex-1 basis-36">
        <p className="text-ink-faint text-small">Rule {number}</p>
        <p className="font-medium">{conditionLine(rule.condition)}</p>
        <p className="text-ink-muted text-small">
          <span className={fault ? "text-warn" : undefined}>→ {agent?.name ?? rule.agentId}</span>
          {fault && (
            <>
              {" "}
              <Badge tone="warn" title={`${fault} — messages matching this rule will be dropped`}>
                <TriangleAlert />
                {fault}
              </Badge>
            </>
          )}
          {rule.allowList.length > 0 && ` · Allow: ${rule.allowList.join(", ")}`}
          {rule.denyList.length > 0 && ` · Block: ${rule.denyList.join(", ")}`}
        </p>
      </div>
      <div className="flex gap-1">
        <IconButton
          label={`Move rule ${number} up`}
          disabled={saving || index === 0}
          data-move
          onClick={props.onMoveUp}
        >
          <ArrowUp />
        </IconButton>
        <IconButton
          label={`Move rule ${number} down`}
          disabled={saving || number === total}
          data-move
          onClick={props.onMoveDown}
        >
          <ArrowDown />
        </IconButton>
        <IconButton label={`Remove rule ${number}`} disabled={saving} onClick={props.onDelete}>
          <Trash2 />
        </IconButton>
      </div>
    </li>
  );
}
