import { Link } from "@tanstack/react-router";
import { Plus } from "lucide-react";
import { buttonClass } from "../../ui/button.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";

export function AgentNavHeader() {
  return (
    <div className="flex h-9 shrink-0 items-center pr-2 pl-4">
      <h2 className="flex-1 font-medium text-ink-faint text-small">Agents</h2>
      <Link to="/agents" className={buttonClass("quiet", "small")}>
        Manage
      </Link>
      <Tooltip text="Create agent">
        <Link to="/deploy" aria-label="Create agent" className={buttonClass("quiet", "small")}>
          <Plus className="size-4" />
        </Link>
      </Tooltip>
    </div>
  );
}
