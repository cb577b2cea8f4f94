import { Check, Pencil, X } from "lucide-react";
import { useRef, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { agentStatusLabel, isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useLayOver } from "../../lib/lay-over.ts";
import { Badge } from "../../ui/badge.tsx";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { NameField } from "../../ui/name-field.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import type { HeaderAction } from "./use-agent-action.ts";

/** The page's title: the name, which is changed in place, and the status. */
export function AgentName({ agent, action }: { agent: AgentRecord; action: HeaderAction }) {
  const [typed, setTyped] = useState<string | null>(null);
  const [before, setBefore] = useState(agent.name);
  const isSaving = action.running === "rename";
  const layOver = useLayOver();
  const nameButton = useRef<HTMLButtonElement>(null);

  useFocusAfter(typed !== null, nameButton);

  const close = () => setTyped(null);
  const cancel = () => {
    // The new name is on its way.
    if (isSaving) return;
    action.clearError();
    close();
  };
  const save = async () => {
    if (action.running) return;
    const name = typed?.trim();
    if (!name || name === before || name === agent.name) return cancel();
    const rename = () =>
      useAgentsStore
        .getState()
        .rewriteAgent(agent.id, (now) => ({ name: layOver(before, name, now.name) }));
    if (await action.run("rename", rename)) close();
  };

  return (
    <span className="flex items-center gap-2">
      {typed === null ? (
        <Tooltip text="Click to rename">
          <button
            ref={nameButton}
            type="button"
            aria-description="Click to rename"
            onClick={() => {
              setBefore(agent.name);
              setTyped(agent.name);
            }}
            className="flex min-w-0 items-center gap-2 rounded-small text-left"
          >
            <bdi>{agent.name}</bdi>
            <Pencil className="size-3.5 shrink-0 text-ink-faint" />
          </button>
        </Tooltip>
      ) : (
        <span className="flex @2xl:w-80 min-w-38 max-w-sm grow items-center">
          <NameField
            aria-label="Agent name"
            size={before.length}
            value={typed}
            readOnly={isSaving}
            onChange={(event) => setTyped(event.target.value)}
            onSave={save}
            onCancel={cancel}
            className={cx(inputClass, "h-8 min-w-20")}
          />
          <IconButton
            size="small"
            className="mx-1"
            label="Save"
            disabled={action.running !== null}
            onClick={save}
          >
            <Check />
          </IconButton>
          <IconButton size="small" label="Cancel" disabled={isSaving} onClick={cancel}>
            <X />
          </IconButton>
        </span>
      )}
      <StatusBadge agent={agent} />
    </span>
  );
}

function StatusBadge({ agent }: { agent: AgentRecord }) {
  return (
    <Badge tone={isActiveAgent(agent) ? "good" : "bad"}>
      <span className="size-1.5 rounded-full bg-current" />
      {agentStatusLabel(agent)}
    </Badge>
  );
}
