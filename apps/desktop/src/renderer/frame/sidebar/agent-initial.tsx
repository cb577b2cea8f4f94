import type { AgentRecord } from "../../../shared/agents.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import { cx } from "../../ui/cx.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import { openAgent } from "./agent-views.ts";
import { focusNext } from "./focus-next.ts";
import { useScrollIntoView } from "./use-scroll-into-view.ts";

/** An agent in the narrow sidebar; it opens the wide one at its own place. */
export function AgentInitial({ agent, selected }: { agent: AgentRecord; selected: boolean }) {
  const expandSidebar = useUIStore((state) => state.expandSidebar);
  const button = useScrollIntoView<HTMLButtonElement>(selected);
  const open = () => {
    openAgent(agent.id);
    focusNext(agent.id);
    expandSidebar();
  };
  return (
    <Tooltip text={agent.name} side="right">
      <button
        ref={button}
        type="button"
        aria-label={agent.name}
        aria-current={selected ? "true" : undefined}
        onClick={open}
        className={cx(
          "flex size-9 items-center justify-center rounded-control font-semibold transition-colors duration-100",
          selected ? "bg-accent-soft text-accent" : "text-ink-muted hover:bg-hover hover:text-ink",
        )}
      >
        {initial(agent.name)}
      </button>
    </Tooltip>
  );
}

/** A flag is written with two signs, and an accent may be one of its own. */
const FIRST_CHARACTER = /^(?:\p{RI}{2}|.\p{M}*)/u;

const initial = (name: string): string =>
  FIRST_CHARACTER.exec(name.trim())?.[0].toUpperCase() ?? "?";
