import { Link } from "@tanstack/react-router";
import { agentListStatus, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useGatewayStatus } from "../../hq-state/use-gateway-status.ts";
import { Button, buttonClass } from "../../ui/button.tsx";
import { Notice } from "../../ui/notice.tsx";

/** What there is to say about the list of agents besides the list. */
export function AgentListState() {
  const status = useAgentsStore(agentListStatus);
  const retry = useAgentsStore((state) => state.loadAgents);
  const { status: hqStatus } = useGatewayStatus();

  switch (status) {
    case "failed":
      return <AgentListNotice message="Agents did not load." onRetry={retry} />;
    case "stale":
      // While the HQ is away nothing is up to date, as its red dot tells.
      if (hqStatus === "unhealthy") return null;
      return (
        <AgentListNotice
          message="The agent list did not update. It can be out of date."
          onRetry={retry}
        />
      );
    case "empty":
      return (
        <div className="flex flex-col items-start gap-2 px-4 py-1">
          <p className="text-ink-faint">No agents yet.</p>
          <Link to="/deploy" className={buttonClass("secondary", "small")}>
            Create agent
          </Link>
        </div>
      );
    case "loading":
    case "ready":
      return null;
  }
}

function AgentListNotice({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <Notice
      tone="warn"
      role="status"
      className="mx-2 mb-2 shrink-0"
      action={
        <Button size="small" onClick={onRetry}>
          Try again
        </Button>
      }
    >
      {message}
    </Notice>
  );
}
