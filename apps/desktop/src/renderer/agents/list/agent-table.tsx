import { useNavigate } from "@tanstack/react-router";
import { Trash2 } from "lucide-react";
import { memo, useId } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConnectorRecord } from "../../../shared/integrations.ts";
import { agentStatusLabel, isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import {
  type BrokenConnector,
  firstBroken,
  useConnectors,
} from "../../hq-state/connectors-store.ts";
import { useNowForAges } from "../../lib/use-now.ts";
import { useModelLabel } from "../../providers/use-available-models.ts";
import { Badge } from "../../ui/badge.tsx";
import { cx } from "../../ui/cx.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { LABEL_CLASS, SectionHeading } from "../../ui/section-heading.tsx";
import { holdsText } from "../../words/search-text.ts";
import { relativeTime } from "../../words/times.ts";

/** What gives way to the name in a narrow or zoomed window. */
const LESSER_CELL = "@max-lg:hidden";

interface AgentTableProps {
  search: string;
  onRemove: (agent: AgentRecord) => void;
}

export const AgentTable = memo(function AgentTable({ search, onRemove }: AgentTableProps) {
  const agents = useAgentsStore((store) => store.agents);
  const connectors = useConnectors();
  const modelLabel = useModelLabel();
  const headingId = useId();
  const now = useNowForAges(agents.at(-1)?.registeredAt);
  const matching = agents.filter(({ name }) => holdsText(name, search));

  return (
    <section className="flex flex-col gap-2">
      <SectionHeading id={headingId}>Deployed agents</SectionHeading>
      <div className="overflow-hidden rounded-card border border-line bg-panel">
        <table
          aria-labelledby={headingId}
          className="w-full table-fixed border-separate border-spacing-0 text-left [&_tr>*]:py-2.5 @2xl:[&_tr>*]:pl-4 [&_tr>*]:pl-3 [&_tr>*]:align-top"
        >
          <thead className={LABEL_CLASS}>
            <tr className="*:font-medium">
              <th className="@2xl:w-28 w-20">Status</th>
              <th>Name</th>
              <th className={cx("@max-2xl:w-[23%]", LESSER_CELL)}>Model</th>
              <th className={cx("@2xl:w-20 w-12", LESSER_CELL)}>Tools</th>
              <th className={cx("@2xl:w-28 w-20", LESSER_CELL)}>Registered</th>
              <td className="@2xl:w-12 w-10" />
            </tr>
          </thead>
          <tbody>
            {matching.map((agent) => (
              <AgentRow
                key={agent.id}
                agent={agent}
                model={modelLabel(agent.config?.model ?? "")}
                registered={relativeTime(agent.registeredAt, now)}
                trouble={mcpIssueText(agent, connectors)}
                onRemove={onRemove}
              />
            ))}
          </tbody>
        </table>
        {matching.length === 0 && (
          <p role="status" className="border-line border-t p-6 text-center text-ink-muted">
            No agents match your search.
          </p>
        )}
      </div>
    </section>
  );
});

const TROUBLES: Record<BrokenConnector["status"], string> = {
  needs_reauth: "needs re-authorization",
  error: "connector offline",
  disconnected: "connector disconnected",
};

function mcpIssueText(agent: AgentRecord, connectors: readonly ConnectorRecord[]): string | null {
  const broken = isActiveAgent(agent) && firstBroken(agent, connectors);
  return broken ? `${broken.name} ${TROUBLES[broken.status]}` : null;
}

interface AgentRowProps extends Pick<AgentTableProps, "onRemove"> {
  agent: AgentRecord;
  model: string;
  registered: string;
  trouble: string | null;
}

const AgentRow = memo(function AgentRow({
  agent,
  model,
  registered,
  trouble,
  onRemove,
}: AgentRowProps) {
  const navigate = useNavigate();
  const id = useId();
  const dot = trouble ? "bg-warn" : isActiveAgent(agent) ? "bg-good" : "bg-bad";
  return (
    <tr data-row className="relative text-ink-muted *:border-line *:border-t hover:bg-hover">
      <td id={`${id}-status`} className="whitespace-nowrap">
        <span className={cx("mr-2 inline-block size-1.5 rounded-full align-middle", dot)} />
        {agentStatusLabel(agent)}
      </td>
      <td>
        <button
          type="button"
          title={agent.name}
          aria-describedby={`${id}-status ${trouble ? `${id}-trouble ` : ""}${id}-model`}
          onClick={() => navigate({ to: "/agents/$id", params: { id: agent.id } })}
          className="wrap-anywhere line-clamp-2 text-left font-medium text-ink outline-none after:absolute after:inset-0 after:rounded-control after:ring-accent after:ring-inset focus-visible:after:ring-2"
        >
          {agent.name}
        </button>
        {trouble && (
          <span id={`${id}-trouble`} className="wrap-anywhere block text-small text-warn">
            {trouble}
          </span>
        )}
      </td>
      <td id={`${id}-model`} className={cx("wrap-anywhere", LESSER_CELL)}>
        <span title={model} className="line-clamp-2">
          {model}
        </span>
      </td>
      <td className={LESSER_CELL}>
        <Badge>{agent.config?.tools?.length ?? 0}</Badge>
      </td>
      <td className={cx("whitespace-nowrap", LESSER_CELL)}>{registered}</td>
      <td>
        <IconButton
          size="small"
          label={`Remove ${agent.name}`}
          tooltip="Remove"
          className="relative -my-0.5 flex opacity-0 row-active:opacity-100"
          onClick={() => onRemove(agent)}
        >
          <Trash2 />
        </IconButton>
      </td>
    </tr>
  );
});
