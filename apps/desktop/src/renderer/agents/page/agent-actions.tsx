import { useNavigate } from "@tanstack/react-router";
import { MessageSquare, Play, Square, Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { isActiveAgent, useAgentsStore } from "../../hq-state/agents-store.ts";
import { Button } from "../../ui/button.tsx";
import { RemoveAgentDialog } from "../remove-agent-dialog.tsx";
import type { HeaderAction } from "./use-agent-action.ts";

interface AgentActionsProps {
  agent: AgentRecord;
  action: HeaderAction;
  onRemove: () => Promise<void>;
}

export function AgentActions({ agent, action, onRemove }: AgentActionsProps) {
  const navigate = useNavigate();
  const [isAsking, setAsking] = useState(false);
  const { running } = action;
  const isBusy = running !== null;

  // The pressed button gives way to its opposite, which takes over the focus.
  const switchButton = useRef<HTMLButtonElement>(null);
  useFocusAfter(running === "enable" || running === "disable", switchButton);
  const switchTo = (verb: "enable" | "disable") => ({
    ref: switchButton,
    disabled: isBusy,
    onClick: () => action.run(verb, () => useAgentsStore.getState()[`${verb}Agent`](agent.id)),
  });

  return (
    <>
      {isActiveAgent(agent) && (
        <>
          <Button onClick={() => navigate({ to: "/chat", search: { agentId: agent.id } })}>
            <MessageSquare />
            Chat
          </Button>
          <Button {...switchTo("disable")}>
            <Square className="scale-75 fill-current" />
            Disable
          </Button>
        </>
      )}
      {agent.status === "disabled" && (
        <>
          <Button look="primary" {...switchTo("enable")}>
            <Play />
            Enable
          </Button>
          <Button look="danger" disabled={isBusy} onClick={() => setAsking(true)}>
            <Trash2 />
            Remove
          </Button>
        </>
      )}
      {isAsking && (
        <RemoveAgentDialog agent={agent} onRemove={onRemove} onClose={() => setAsking(false)} />
      )}
    </>
  );
}
